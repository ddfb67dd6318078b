export {
  type BoundCardRow,
  type CardBindingState,
  type CardBindingStatus,
  type F41CardPort,
  F41Error,
} from './binding-steps';
export { CardBindingClient } from './card-binding-client';
