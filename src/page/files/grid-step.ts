const PAGE_LINES = 4;

/**
 * Where a key leads among cards that stand in two blocks, the folders above the files, each starting a line of its own.
 * Up and down keep the column as far as the line has it.
 */
export function gridStep(
  key: string,
  from: number,
  { folders, files, columns }: { folders: number; files: number; columns: number },
): number | null {
  const folderLines = Math.ceil(folders / columns);
  const lastLine = folderLines + Math.ceil(files / columns) - 1;
  // As if the folders' last line were full.
  const cell = from < folders ? from : from - folders + folderLines * columns;

  function linesAway(lines: number): number {
    const line = Math.min(Math.max(Math.floor(cell / columns) + lines, 0), lastLine);
    const to = line * columns + (cell % columns);
    if (line < folderLines) return Math.min(to, folders - 1);
    return folders + Math.min(to - folderLines * columns, files - 1);
  }

  switch (key) {
    case 'ArrowLeft':
      return Math.max(from - 1, 0);
    case 'ArrowRight':
      return Math.min(from + 1, folders + files - 1);
    case 'ArrowUp':
      return linesAway(-1);
    case 'ArrowDown':
      return linesAway(1);
    case 'PageUp':
      return linesAway(-PAGE_LINES);
    case 'PageDown':
      return linesAway(PAGE_LINES);
    case 'Home':
      return 0;
    case 'End':
      return folders + files - 1;
    default:
      return null;
  }
}
