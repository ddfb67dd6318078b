/*
 * Runs the fault cases at one point in 80, adding eight pages per try.
 */
import { faultCases } from './fault-cases';

faultCases({ stride: 80, pagesMore: 8 });
