import { expect } from 'vitest';
import { eventually } from '../client/eventually';
import type { Client } from '../client/start-client';

/** Waits until the part of the client's page with that test id holds the text. */
export const saysOf = (client: Client) => (testId: string, text: string) =>
  eventually(async () =>
    expect((await client.page.getByTestId(testId).allTextContents()).join()).toContain(text),
  );
