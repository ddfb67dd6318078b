import { vi } from 'vitest';
import { faultCases } from './fault-cases';

vi.setConfig({ testTimeout: 240_000 });

faultCases({ stride: 80, pagesMore: 8 });
