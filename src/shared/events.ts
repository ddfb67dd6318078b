import type { AccountEvents } from './account';
import type { CardEvents } from './card';
import type { ConversationEvents } from './conversation';
import type { NavigationEvents } from './navigation';
import type { OverlayEvents } from './overlay';
import type { SpaceEvents } from './space';
import type { TaskEvents } from './tasks';
import type { UpdateEvents } from './update';
import type { VaultEvents } from './vault';
import type { WindowEvents } from './window-state';

/** Every event the main process publishes: topic to payload. Each topic stands in the file of its area. */
export interface Events
  extends AccountEvents,
    CardEvents,
    ConversationEvents,
    NavigationEvents,
    OverlayEvents,
    SpaceEvents,
    TaskEvents,
    UpdateEvents,
    VaultEvents,
    WindowEvents {}

export type EventTopic = keyof Events;
