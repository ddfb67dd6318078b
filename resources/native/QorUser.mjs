// What the card host of an installed build loads in the driver library's place: a module with the library's
// functions. This one has the simulated card's; an installation with the real library puts its binding here.
export { default } from '../../dist/main/card-driver.js';
