export const MIB = 1024 * 1024;
export const GIB = 1024 * MIB;

// Free room on the disk that holds the vault. A warning ends later than it begins, so that it doesn't flicker.
export const HOST_URGENT_BELOW = 512 * MIB;
export const HOST_URGENT_CLEAR_AT = 768 * MIB;
export const HOST_ATTENTION_BELOW = 2 * GIB;
export const HOST_ATTENTION_CLEAR_AT = 2.5 * GIB;
