/**
 * The PIN that a new card, or one whose PIN was reset, carries. It is fixed when the client is built, from
 * `CVL_FACTORY_PIN`; without that the development cards' one holds.
 */
export const FACTORY_PIN: string = process.env.CVL_FACTORY_PIN || '13572468';

if (!/^[0-9]{8}$/.test(FACTORY_PIN)) throw new Error('CVL_FACTORY_PIN must be 8 digits');
