#!/usr/bin/env node
// In place of the system's report of sleep and waking: repeats what the test says.
import { callTest } from './line.mjs';

const line = callTest('power');
line.heard.on('line', (event) => console.log(JSON.parse(event)));
