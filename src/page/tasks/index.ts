export { TaskCenterPage } from './task-center-page';
