/*
 * Builds a preview of the version, the system, the time and the self-check, then exports that same
 * object when the user confirms. The data is fixed in state when the preview is built, so statuses
 * that change afterwards reach neither the preview nor the export. A saved export closes the
 * preview, while a failed or cancelled one leaves it open for another try.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useState } from 'react';
import type { SupportExportResult, SupportInfo } from '#shared/support';
import { Alert, Button } from '../../kit';
import { formatLocalTime } from '../../lib/format-date';
import { reveal } from '../../lib/reveal';
import { useAnswer } from '../../lib/use-answer';
import { Actions, Fact, Facts, SettingsCard } from '../parts/layout';
import './info.css';
import type { SelfCheckOutcome } from './self-check';
import { SelfCheckResults, useSelfCheck } from './self-check-settings';
import { useAppVersion } from './use-app-version';

type Preview = SupportInfo & { checks: SelfCheckOutcome };
/**
 * A cancelled export shows no message, so it is left out here and needs no text in `RESULT_KEYS`.
 */
type Result = Exclude<SupportExportResult['state'], 'cancelled'>;

const RESULT_KEYS: Readonly<Record<Result, TextKey>> = {
  saved: 'settings.info.support.saved',
  'privacy-failed': 'settings.info.support.privacy-failed',
  exists: 'settings.info.support.exists',
  failed: 'settings.info.support.failed',
};

/** The file holds exactly what the preview shows. */
export function SupportInfoSettings() {
  const version = useAppVersion();
  // Null until the answer comes, and the text `failed` when the call fails; `buildPreview` has to
  // rule out both.
  const os = useAnswer('shown', cvlClient.app.getSystem);
  const check = useSelfCheck(version);
  const [preview, setPreview] = useState<Preview | null>(null);
  const [result, setResult] = useState<Result | null>(null);
  const [busy, setBusy] = useState(false);

  function buildPreview() {
    // A press while either answer is still being read ends as `failed` too, and a later press can
    // succeed. TypeScript narrows `version` and `os` through this flag only because all three are
    // `const`.
    const isKnown = version.kind === 'known' && os !== null && os !== 'failed';
    setResult(isKnown ? null : 'failed');
    if (!isKnown) return;
    setPreview({
      appVersion: version.text,
      os,
      generatedAt: new Date().toISOString(),
      checks: check(),
    });
  }

  async function save(info: Preview) {
    setBusy(true);
    // A rejected call is turned into the same shape as a refused one, so `busy` is reset and the
    // user gets a message in both cases.
    const { state } = await cvlClient.app
      .exportSupportInfo(info)
      .catch((): SupportExportResult => ({ state: 'failed' }));
    setBusy(false);
    // Cancelling leaves the earlier message as it was: after `exists`, a cancelled second try
    // still shows `exists`.
    if (state !== 'cancelled') setResult(state);
    if (state === 'saved') setPreview(null);
  }

  // The `key` on the alert mounts a new one when the result changes, which makes React call
  // `reveal` again. The Cancel button is disabled while saving, so the preview can't be dropped
  // under a running export.
  return (
    <SettingsCard data-testid="settings-support">
      <p>{lookup('settings.info.support.intro')}</p>
      {result && (
        <Alert
          key={result}
          ref={reveal}
          variant="outline"
          severity={result === 'saved' ? 'success' : 'error'}
          data-testid="support-result"
        >
          {lookup(RESULT_KEYS[result])}
        </Alert>
      )}
      {preview ? (
        <>
          <div className="cvl-support-preview" data-testid="support-preview">
            <div className="cvl-settings-well">
              <Facts>
                <Fact label={lookup('settings.info.support.field.version')} value={preview.appVersion} />
                <Fact label={lookup('settings.info.support.field.os')} value={preview.os} />
                <Fact
                  label={lookup('settings.info.support.field.time')}
                  value={formatLocalTime(preview.generatedAt)}
                />
              </Facts>
            </div>
            <SelfCheckResults outcome={preview.checks} />
          </div>
          <Actions>
            <Button disabled={busy} onClick={() => setPreview(null)}>
              {lookup('settings.info.support.cancel')}
            </Button>
            <Button
              variant="filled"
              loading={busy}
              onClick={() => save(preview)}
              data-testid="support-export"
            >
              {lookup('settings.info.support.export')}
            </Button>
          </Actions>
        </>
      ) : (
        <Actions>
          <Button variant="filled" onClick={buildPreview} data-testid="support-preview-btn">
            {lookup('settings.info.support.preview')}
          </Button>
        </Actions>
      )}
    </SettingsCard>
  );
}
