/*
 * Spoils at most four calls of each action per spoiler.
 */
import { faultCases } from './fault-cases';

faultCases({ most: 4 });
