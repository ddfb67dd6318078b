/** Signs for the simulated service. It belongs to development alone: the real service keeps its own. */
export const SERVICE_PRIVATE_KEY = new Uint8Array(
  Buffer.from('a5a27671a0c0fcaf3ff6e25ce1d4ed715bc0d6625a362a48af396ec5b503e14c', 'hex'),
);
