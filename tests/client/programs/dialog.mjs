#!/usr/bin/env node
// In place of the system's dialogs: hands the question to the test, and stays open until the test answers.
import { text } from 'node:stream/consumers';
import { callTest } from './line.mjs';

const line = callTest('dialog', { question: JSON.parse(await text(process.stdin)) });
line.heard.once('line', (answer) => {
  console.log(answer);
  line.end();
});
