import { z } from 'zod';
import type { Caller } from '../account/sessions';
import type { CardOnFile } from '../cards/cards';

/** What a request must carry: nothing, the session headers, or these and a signature made by the caller's card. */
export type Needs = 'nothing' | 'session' | 'card';

type Schema = z.ZodType;

interface Request<N extends Needs, Params extends Schema, Query extends Schema, Body extends Schema> {
  params: z.output<Params>;
  query: z.output<Query>;
  body: z.output<Body>;
  /** Other headers, by their names in small letters. */
  headers: Readonly<Record<string, string | undefined>>;
  caller: N extends 'nothing' ? undefined : Caller;
  /** The card that signed the request. */
  card: N extends 'card' ? CardOnFile : undefined;
}

export interface EndpointDescription<
  N extends Needs,
  Params extends Schema,
  Query extends Schema,
  Body extends Schema,
  Answer extends Schema,
> {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** After "/v1", its parameters as ":keyId". */
  path: `/${string}`;
  needs: N;
  params?: Params;
  /** Values arrive as texts: `z.coerce` reads numbers. */
  query?: Query;
  /** JSON, or `bytes`. A field that isn't described is refused, here as in the query. */
  body?: Body;
  /** Code of the refusal of a request that doesn't fit the schemas above; "BAD_REQUEST" without it. */
  invalid?: string;
  /**
   * Id under which a client may send the request again when its answer got lost: it is then done once and
   * answered alike. `handle` answers at once, without a promise.
   */
  requestId?(request: Request<N, Params, Query, Body>): string | undefined;
  /** 200 without it. */
  status?: 201;
  /** JSON, or `bytes`. Fields that aren't described don't leave. */
  answer: Answer;
  /** Throws a `Refusal` for whatever it doesn't do. */
  handle(request: Request<N, Params, Query, Body>): z.input<Answer> | Promise<z.input<Answer>>;
}

export type Endpoint = EndpointDescription<Needs, Schema, Schema, Schema, Schema>;

/** Describes an endpoint; `handle` gets its types from the schemas. */
export function endpoint<
  N extends Needs,
  Answer extends Schema,
  Params extends Schema = z.ZodUndefined,
  Query extends Schema = z.ZodUndefined,
  Body extends Schema = z.ZodUndefined,
>(description: EndpointDescription<N, Params, Query, Body, Answer>): Endpoint {
  return description as unknown as Endpoint;
}

/** A body or an answer of raw bytes. */
export const bytes = z.instanceof(Uint8Array);

/** An answer without content. */
export const nothing = z.object({});
