import type { ComponentType } from 'react';
import type { ModuleId } from '#shared/modules';
import type { Answers, BridgeStandIn } from '../runtime/bridge-stand-in';

/** A file in `components` or `screens` that exports one as `section` is in the gallery, under the file's name. */
export interface Section {
  title: string;
  /** Examples side by side, drawn from plain properties. */
  Content?: ComponentType;
  /** States of screens that ask the main process, by name. Each has the window to itself. */
  scenes?: Readonly<Record<string, Scene>>;
}

/** The page as it runs in the client, over a main process that answers as told. */
export interface Scene {
  /** A function where an answer has to send events too. */
  answers?: Answers | ((bridge: BridgeStandIn) => Answers);
  module?: ModuleId;
  /** Runs before the first drawing: to leave a signal for the screen, say. The scene stands once it has settled. */
  prepare?: () => unknown;
  /** Shown in place of the whole shell. */
  Screen?: ComponentType;
}
