/** What others made and the client ships, as the settings list it. */
export interface ThirdPartyNotice {
  /**
   * The drawings count as 'package' too; 'font' is kept for the typefaces that close the list.
   */
  kind: 'package' | 'font';
  /**
   * For the entries of PACKAGES this is the exact npm name, because the path into node_modules is
   * built from it; fonts and drawings carry a display name.
   */
  name: string;
  /**
   * Read from the installed package.json, or empty when the glob found none; for drawings it is
   * written by hand.
   */
  version: string;
  /**
   * Written by hand for each entry, so a package that changes its licence needs an edit here even
   * though its version and text follow by themselves.
   */
  license: string;
  /** What the client uses it for. */
  role: string;
  /** The whole licence, or empty where it is published without its text. */
  text: string;
}

// Versions and licence texts come from the installed packages. A new package is added to both patterns and to PACKAGES.
const versions = import.meta.glob<string>(
  '../../node_modules/{react,react-dom,scheduler,@tanstack/react-virtual,@tanstack/virtual-core,pdfjs-dist,ws,sm-crypto-v2,@noble/ciphers,@noble/curves,@noble/hashes,@infolektuell/noto-color-emoji,@fontsource-variable/inter,misans}/package.json',
  { eager: true, import: 'version' },
);
/**
 * Vite replaces the call at build time, so the pattern must stay a literal. The result maps each
 * matched path to the file's raw text. MiSans is left out of this pattern, which is why its notice
 * has a version but an empty text.
 */
const licenseTexts = import.meta.glob<string>(
  '../../node_modules/{react,react-dom,scheduler,@tanstack/react-virtual,@tanstack/virtual-core,pdfjs-dist,ws,sm-crypto-v2,@noble/ciphers,@noble/curves,@noble/hashes,@infolektuell/noto-color-emoji,@fontsource-variable/inter}/LICEN*',
  { eager: true, query: '?raw', import: 'default' },
);

/**
 * Finds version and licence text by path, so a name works only if the glob patterns cover its
 * folder.
 */
const installed = (name: string) => {
  const folder = `../../node_modules/${name}/`;
  // The slash at the end of the folder keeps 'react' from matching files of 'react-dom'. If a
  // package has several matching licence files, only the first is taken.
  const license = Object.keys(licenseTexts).find((path) => path.startsWith(folder));
  // A package that the patterns miss yields empty strings and no error, so its notice is still
  // listed, without version or text.
  return {
    version: versions[`${folder}package.json`] ?? '',
    text: license === undefined ? '' : (licenseTexts[license] ?? ''),
  };
};

/**
 * The order here is the order in the finished list. The role is shown text, and the name must be
 * spelled as in the glob patterns.
 */
const PACKAGES: readonly [name: string, license: string, role: string][] = [
  ['react', 'MIT', '构建界面'],
  ['react-dom', 'MIT', '显示界面'],
  ['scheduler', 'MIT', '安排界面更新'],
  ['@tanstack/react-virtual', 'MIT', '显示长列表'],
  ['@tanstack/virtual-core', 'MIT', '显示长列表'],
  ['pdfjs-dist', 'Apache-2.0', '预览PDF'],
  ['ws', 'MIT', '实时连接'],
  ['sm-crypto-v2', 'MIT', '国密算法'],
  ['@noble/ciphers', 'MIT', '国密算法的基础运算'],
  ['@noble/curves', 'MIT', '国密算法的基础运算'],
  ['@noble/hashes', 'MIT', '国密算法的基础运算'],
];

/** What the PDF renderer brings along under other licences than its own. */
const pdfDataLicenses = import.meta.glob<string>(
  '../../node_modules/pdfjs-dist/{cmaps/LICENSE,standard_fonts/LICENSE_FOXIT,wasm/LICENSE_*JBIG2,wasm/LICENSE_*OPENJPEG}',
  { eager: true, query: '?raw', import: 'default' },
);

/**
 * Line breaks inside the template literal are part of the text, so indenting or rewrapping it
 * would change the notice.
 */
const FLUENT_EMOJI_LICENSE = `MIT License

Copyright (c) Microsoft Corporation.

Permission is hereby granted, free of charge, to any person obtaining a copy
of this software and associated documentation files (the "Software"), to deal
in the Software without restriction, including without limitation the rights
to use, copy, modify, merge, publish, distribute, sublicense, and/or sell
copies of the Software, and to permit persons to whom the Software is
furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all
copies or substantial portions of the Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR
IMPLIED, INCLUDING BUT NOT LIMITED TO THE WARRANTIES OF MERCHANTABILITY,
FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE
AUTHORS OR COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER
LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR OTHERWISE, ARISING FROM,
OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE
SOFTWARE.
`;

/** Drawings taken into the project by scripts/icon-outlines.mjs and scripts/avatars.mjs. */
const DRAWINGS: readonly Omit<ThirdPartyNotice, 'kind'>[] = [
  {
    name: 'Solar Icons',
    version: '1.2.15',
    license: 'CC BY 4.0',
    role: '界面图标（480 Design 设计，有改动）',
    text: '',
  },
  {
    name: 'Fluent Emoji',
    version: '1.2.7',
    license: 'MIT',
    role: '系统头像',
    text: FLUENT_EMOJI_LICENSE,
  },
  {
    name: 'Open Peeps',
    version: '9.4.3',
    license: 'CC0 1.0',
    role: '系统头像（Pablo Stanley 设计）',
    text: '',
  },
  { name: 'Notionists', version: '9.4.3', license: 'CC0 1.0', role: '系统头像（Zoish 设计）', text: '' },
  {
    name: 'Avataaars',
    version: '9.4.3',
    license: 'Free for personal and commercial use',
    role: '系统头像（Pablo Stanley 设计）',
    text: '',
  },
];

/**
 * Built once when the module loads: packages, then the data that comes with pdfjs-dist, then
 * drawings, then fonts. The spread of installed() supplies version and text, the two fields the
 * literals leave out. The PDF data takes the version of pdfjs-dist and joins its licence files
 * with a blank line between them.
 */
export const THIRD_PARTY_NOTICES: readonly ThirdPartyNotice[] = [
  ...PACKAGES.map(([name, license, role]) => ({
    kind: 'package' as const,
    name,
    license,
    role,
    ...installed(name),
  })),
  {
    kind: 'package',
    name: 'Adobe CMaps, Foxit Fonts, JBIG2, OpenJPEG',
    license: 'BSD-3-Clause, BSD-2-Clause, Apache-2.0',
    role: '预览PDF所需的字符表、字体和图像解码',
    version: installed('pdfjs-dist').version,
    text: Object.values(pdfDataLicenses).join('\n\n'),
  },
  ...DRAWINGS.map((drawing) => ({ kind: 'package' as const, ...drawing })),
  {
    kind: 'font',
    name: 'MiSans',
    license: 'MiSans 字体知识产权许可协议',
    role: '中文界面字体',
    ...installed('misans'),
  },
  {
    kind: 'font',
    name: 'Inter',
    license: 'OFL-1.1',
    role: '英文与数字字体',
    ...installed('@fontsource-variable/inter'),
  },
  {
    kind: 'font',
    name: 'Noto Color Emoji',
    license: 'OFL-1.1',
    role: '表情字体',
    ...installed('@infolektuell/noto-color-emoji'),
  },
];
