import { createContext } from 'react';
import { formatBytes } from '../lib/format-bytes';

/** How lists and details write a file's size. The cloud space counts as its capacity is sold, in steps of 1000. */
export const SizeFormat = createContext<(bytes: number) => string>(formatBytes);
