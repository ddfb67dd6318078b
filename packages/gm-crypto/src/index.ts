export { sm2Decrypt, sm2Encrypt, sm2KeyPair, sm2PublicKey, sm2Sign, sm2Verify } from './sm2';
export { SM3_CONTEXT_BYTES, sm3, sm3Final, sm3Init, sm3Update } from './sm3';
export { sm4Xts, sm4XtsUnits, XTS_UNIT_BYTES } from './sm4-xts';
