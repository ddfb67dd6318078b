/*
 * Asks the update server whether it offers an update, and tells it how one went. A check sends the
 * version, channel and client id in the query, reads at most 1 MiB of the answer and passes the
 * JSON through one validation that yields an offer, no offer or an error code. Reports go out on
 * their own and yield nothing to the caller. Nothing is remembered between calls, so they may come
 * in any order.
 */
import {
  APP_UPDATE_CHECK_PATH,
  APP_UPDATE_DEFAULT_ARCH,
  APP_UPDATE_DEFAULT_CHANNEL,
  APP_UPDATE_DEFAULT_PLATFORM,
  APP_UPDATE_REPORT_PATH,
  type AppUpdateInfo,
  type AppUpdateReport,
  isCount,
  joinUrl,
  jsonOfAnswer,
  parseSemver,
  readAnswer,
} from '@corvel/contract';
import { MIB } from '#shared/storage-sizes';
import type { UpdateErrorCode } from '#shared/update';

const MOST_ANSWER_BYTES = MIB;

export interface UpdateClientOptions {
  currentVersion: string;
  /** Empty when there is no source of updates. */
  serverUrl: string;
  clientId: string;
  channel?: string;
  fetch?: typeof fetch;
}

/** An offer's `downloadUrl` is a whole address. */
export type CheckAnswer = { ok: true; offer: AppUpdateInfo | null } | { ok: false; code: UpdateErrorCode };

/**
 * Shared by a request that throws and an answer that lacks what an offer needs, so callers can't
 * tell the two apart.
 */
const UNREADABLE: CheckAnswer = { ok: false, code: 'UPDATE_CHECK_NETWORK_ERROR' };

/** Speaks to the update server, without any account. Never throws. */
export class UpdateClient {
  private readonly channel: string;
  private readonly send: typeof fetch;

  constructor(private readonly options: UpdateClientOptions) {
    this.channel = options.channel ?? APP_UPDATE_DEFAULT_CHANNEL;
    this.send = options.fetch ?? fetch;
  }

  async check(): Promise<CheckAnswer> {
    const { currentVersion, serverUrl, clientId } = this.options;
    const query = new URLSearchParams({
      version: currentVersion,
      channel: this.channel,
      platform: APP_UPDATE_DEFAULT_PLATFORM,
      arch: APP_UPDATE_DEFAULT_ARCH,
      clientId,
    });
    try {
      const url = `${joinUrl(serverUrl, APP_UPDATE_CHECK_PATH)}?${query}`;
      // With redirects left unfollowed, a 302 isn't `ok` and ends below as UPDATE_CHECK_HTTP_302.
      const response = await this.send(url, { redirect: 'manual' });
      if (response.ok)
        return answerOf(jsonOfAnswer(await readAnswer(response, MOST_ANSWER_BYTES)), serverUrl);
      // The body goes unread, so it is cancelled to release the connection; a failing cancel must
      // not hide the status code.
      await response.body?.cancel().catch(() => undefined);
      return { ok: false, code: `UPDATE_CHECK_HTTP_${response.status}` };
    } catch {
      return UNREADABLE;
    }
  }

  /** Nobody waits for it, and its failure changes nothing. */
  report(toVersion: string, phase: AppUpdateReport['phase'], error?: string): void {
    const { currentVersion: fromVersion, serverUrl, clientId } = this.options;
    const report: AppUpdateReport = { clientId, fromVersion, toVersion, channel: this.channel, phase, error };
    this.send(joinUrl(serverUrl, APP_UPDATE_REPORT_PATH), {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(report),
      redirect: 'manual',
    })
      .then((response) => response.body?.cancel())
      .catch(() => undefined);
  }
}

function answerOf(json: unknown, serverUrl: string): CheckAnswer {
  if (json === undefined) return UNREADABLE;
  const { update, info } = (json ?? {}) as { update?: unknown; info?: Record<string, unknown> | null };
  // Only a literal `true` counts: a JSON `null`, or `update: "true"`, means no offer rather than
  // an error.
  if (update !== true || !info) return { ok: true, offer: null };
  const { version, mandatory, releaseNotes, size, downloadUrl, sha512 } = info;
  // The version becomes part of a file name; without the other two there is nothing to download.
  if (!isText(version) || !parseSemver(version) || !isText(downloadUrl) || !isText(sha512)) return UNREADABLE;
  // A size that is no count becomes 0, which the downloader takes as unknown, skipping its size
  // comparison.
  const offer = {
    version: version.trim(),
    mandatory: mandatory === true,
    ...(isText(releaseNotes) && { releaseNotes }),
    size: isCount(size) ? size : 0,
    downloadUrl: joinUrl(serverUrl, downloadUrl),
    sha512,
  };
  return { ok: true, offer };
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
