export {
  formatGB,
  INITIAL_SPACE_VIEW,
  NO_CAPACITY_TEXTS,
  SPACE_NOTICE_TEXTS,
  SPACE_STATE_PRESENTATION,
  SPACE_STATE_TEXTS,
  type SpaceNotice,
  type SpaceStateAction,
  type SpaceView,
  type SpaceViewState,
  spaceStatusToView,
  usedPercent,
} from './space-view';
export { StatusCard, type StatusCardProps, type StatusTone } from './status-card';
