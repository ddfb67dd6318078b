export { SpacePage } from './space-page';
