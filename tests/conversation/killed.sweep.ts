/*
 * Kills each job at every one of its counted writes.
 */
import { killCases } from './kill-cases';

killCases({ most: Number.POSITIVE_INFINITY });
