/*
 * Kills each job at no more than two writes.
 */
import { killCases } from './kill-cases';

killCases({ most: 2 });
