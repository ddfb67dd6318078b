export { SpaceCapacitySettings } from './space-capacity-settings';
export { SpacePage } from './space-page';
