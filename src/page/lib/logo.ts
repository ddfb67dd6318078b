import logo from '../assets/logo.svg?url';

/** The product's mark. */
export const LOGO_URL = logo;
