import type { AccountRequests } from './account';
import type { ActivationRequests } from './activation';
import type { AppRequests } from './app';
import type { CardRequests } from './card';
import type { CloudRequests } from './cloud';
import type { ConversationRequests } from './conversation';
import type { NavigationRequests } from './navigation';
import type { OverlayRequests } from './overlay';
import type { RecoveryRequests } from './recovery';
import type { SettingsRequests } from './settings';
import type { SpaceRequests } from './space';
import type { TaskRequests } from './tasks';
import type { UpdateRequests } from './update';
import type { VaultRequests } from './vault';
import type { WindowRequests } from './window-state';

/** `undefined` as parameters: the method takes none. */
export interface Request<Params, Result> {
  params: Params;
  result: Result;
}

/**
 * Every request the page can send: method to parameters and result. Each family stands in the file of its area;
 * the bridge, the handlers and the screens all take their types from here.
 */
export interface Requests
  extends AccountRequests,
    ActivationRequests,
    AppRequests,
    CardRequests,
    CloudRequests,
    ConversationRequests,
    NavigationRequests,
    OverlayRequests,
    RecoveryRequests,
    SettingsRequests,
    SpaceRequests,
    TaskRequests,
    UpdateRequests,
    VaultRequests,
    WindowRequests {}

export type RequestMethod = keyof Requests;
export type RequestParams<M extends RequestMethod> = Requests[M]['params'];
export type RequestResult<M extends RequestMethod> = Requests[M]['result'];
