/** What can go wrong on the way: the connection ends before or after the request is handled, and so on. */
export type Mishap = 'cut-before' | 'cut-after' | 'late' | 'half' | { status: number; code?: string };

export interface Fault {
  /** Any without it. */
  method?: string;
  /** With or without "/v1", without the query; "*" stands for an id. Any without it. */
  path?: string;
  /** 1, also when left out, is the next request that matches. */
  call?: number;
  how: Mishap;
}

export interface LoggedRequest {
  method: string;
  /** As received, without the query. */
  path: string;
  /** 0 as long as no answer has left. */
  status: number;
}

/** An answer that comes "late" comes after the clients' usual patience. */
export const LATE_MS = 20_000;

/** Sees all requests; tests read them here and spoil some. */
export class Traffic {
  private readonly requests: LoggedRequest[] = [];
  private faults: { fault: Fault; left: number }[] = [];

  fault(fault: Fault): void {
    this.faults.push({ fault, left: fault.call ?? 1 });
  }

  log(): LoggedRequest[] {
    return this.requests.map((request) => ({ ...request }));
  }

  /** Enters a request, and gives what is to go wrong with it. */
  arrived(method: string, path: string): { entry: LoggedRequest; mishap: Mishap | undefined } {
    const entry = { method, path, status: 0 };
    this.requests.push(entry);
    const matching = this.faults.filter(({ fault }) => matches(fault, entry));
    for (const armed of matching) armed.left--;
    const due = matching.filter(({ left }) => left === 0);
    this.faults = this.faults.filter(({ left }) => left > 0);
    return { entry, mishap: due[0]?.fault.how };
  }
}

function matches({ method, path }: Fault, request: LoggedRequest): boolean {
  if (method !== undefined && method.toUpperCase() !== request.method) return false;
  if (path === undefined) return true;
  const [wanted, came] = [segmentsOf(path), segmentsOf(request.path)];
  return wanted.length === came.length && wanted.every((each, place) => each === '*' || each === came[place]);
}

function segmentsOf(path: string): string[] {
  return path.replace(/^\/v1(?=\/)/, '').split('/');
}

export function pathOf(url: string): string {
  return url.split('?', 1)[0]!;
}
