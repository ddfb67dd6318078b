export { CloudPage } from './cloud-page';
