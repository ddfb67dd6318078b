/** X, then Y: what the development cards check the service's signatures with. */
export const SERVICE_PUBLIC_KEY = new Uint8Array(
  Buffer.from(
    '49d6d982878051294ab146ca9f0fa49e00f5ab4581e008850c4a4e6d7f6ea080' +
      'e6dbc468f527a4fcd539d8acebb093b8120a6072c827847379b6f9bd29301226',
    'hex',
  ),
);
