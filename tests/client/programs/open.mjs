#!/usr/bin/env node
// In place of the program that opens files and addresses: tells the test what it was asked to open.
import { callTest } from './line.mjs';

callTest('open', { target: process.argv[2] }).end();
