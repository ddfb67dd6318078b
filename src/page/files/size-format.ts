import { createContext, use } from 'react';
import { formatBytes } from '../lib/format-bytes';

/** How the sizes of files are written below it. */
export const SizeFormat = createContext(formatBytes);

export const useSizeFormat = () => use(SizeFormat);
