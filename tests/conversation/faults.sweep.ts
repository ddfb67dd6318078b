/*
 * Spoils each counted call of every action, without a limit.
 */
import { faultCases } from './fault-cases';

faultCases({ most: Number.POSITIVE_INFINITY });
