/** Of a PDF that opens with a password only. */
export const LOCKED =
  `/Encrypt << /Filter /Standard /V 1 /R 2 /P -4 /O <${'00'.repeat(32)}> /U <${'00'.repeat(32)}> >> ` +
  '/ID [<00> <00>]';

/** A PDF of one line a page. It names a Chinese font without holding it, as invoices do. */
export function samplePdf(pages: readonly string[], [width, height] = [595, 842], lock = ''): Uint8Array {
  // Four hex digits per sign, the two-byte form that the UCS2 encoding named in the font expects:
  // 'A' becomes 0041 and '第' becomes 7b2c. It also keeps the file in plain ASCII.
  const hex = (text: string) =>
    [...text].map((sign) => sign.charCodeAt(0).toString(16).padStart(4, '0')).join('');
  // An object's number is its place in this list plus one, and the references inside the strings
  // rely on that. Five fixed objects come first, then two for each page: page 0 is object 6 with
  // its content in 7, page 1 is 8 with 9. Adding a fixed object means shifting the 6 and the 7 in
  // the formulas.
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, page) => `${6 + 2 * page} 0 R`).join(' ')}] >>`,
    '<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [4 0 R] >>',
    '<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /FontDescriptor 5 0 R ' +
      '/CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 4 >> >>',
    '<< /Type /FontDescriptor /FontName /STSong-Light /Flags 6 /FontBBox [0 -200 1000 900] /ItalicAngle 0 ' +
      '/Ascent 880 /Descent -120 /CapHeight 880 /StemV 93 >>',
    ...pages.flatMap((text, page) => {
      // PDF measures from the bottom edge, so with the default height of 842 the line sits at 740,
      // near the top.
      const drawing = `BT /F 28 Tf 72 ${height - 102} Td <${hex(text)}> Tj ET`;
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${width} ${height}] /Contents ${7 + 2 * page} 0 R /Resources << /Font << /F 3 0 R >> >> >>`,
        `<< /Length ${drawing.length} >>\nstream\n${drawing}\nendstream`,
      ];
    }),
  ];
  let file = '%PDF-1.4\n';
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [index, object] of objects.entries()) {
    // The offset has to be taken before the object is added. The first one is 9, the length of the
    // header line. Lengths in characters serve as byte offsets only because everything written is
    // ASCII. Each entry must be exactly 20 bytes, hence the padding and the blank before the line
    // break.
    table += `${String(file.length).padStart(10, '0')} 00000 n \n`;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  // `file.length` is where the table starts, as the table is appended right after the objects.
  // Size counts the free entry 0 too: three pages make 11 objects and a Size of 12.
  const trailer = `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R ${lock} >>\nstartxref\n${file.length}\n%%EOF\n`;
  return new TextEncoder().encode(file + table + trailer);
}
