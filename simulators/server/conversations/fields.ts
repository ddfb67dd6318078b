/*
 * Shared zod fields for ids, paging and cursors; `count` also turns query and path strings into
 * numbers.
 */
import { z } from 'zod';

export const id = z.string().min(1).max(100);
export const count = z.coerce.number().int().min(0);
export const limit = count.min(1).max(100);
export const changesAsked = z.object({ limit, cursor: count.optional() });
export const cursors = { syncCursor: z.string(), nextCursor: z.string().nullable() };
