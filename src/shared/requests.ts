import type { CardRequests } from './card';

/**
 * Every request the page can send: method to parameters and result. Each family stands in the file of its area;
 * the bridge, the handlers and the screens all take their types from here.
 */
export interface Request<Params, Result> {
  params: Params;
  result: Result;
}

export interface AppRequests {
  'app.getVersion': Request<undefined, string>;
}

export type Requests = AppRequests & CardRequests;
export type RequestMethod = keyof Requests;
export type RequestParams<M extends RequestMethod> = Requests[M]['params'];
export type RequestResult<M extends RequestMethod> = Requests[M]['result'];
