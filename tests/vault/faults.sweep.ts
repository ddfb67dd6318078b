/*
 * Runs the fault cases at every point, adding one page per try.
 */
import { faultCases } from './fault-cases';

faultCases({ stride: 1, pagesMore: 1 });
