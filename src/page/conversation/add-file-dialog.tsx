/*
 * Leads the user from choosing a source, through the asset list if that is the source, to a
 * summary of the file and its recipient. Every source ends in the same `pick`, which shows either
 * the failure or the confirm step. The picked file is known by a token that `useHeldToken` looks
 * after: going back releases it, and confirming hands it to the caller. The parts below the dialog
 * keep no step of their own; they draw what they are given and report clicks upwards.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useId, useState } from 'react';
import type { PickedForSend, PickForSendResult } from '#shared/conversation';
import {
  Alert,
  AssetPickerList,
  AttachFileIcon,
  Button,
  ComputerIcon,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  FileKindIcon,
  FlowArrowIcon,
  fileIconKind,
  SourceCard,
  Verbatim,
  WorkspaceModuleIcon,
} from '../kit';
import { formatBytes } from '../lib/format-bytes';
import { reveal } from '../lib/reveal';
import { useAnswer } from '../lib/use-answer';
import './file-dialogs.css';
import { useHeldToken } from '../lib/use-held-token';
import { Person } from './person';

type PickFailure = Extract<PickForSendResult, { state: 'failed' }>['reason'];

/**
 * Typed by the failure reasons themselves, so a reason added to `PickForSendResult` doesn't
 * compile until it has a text here.
 */
const ADD_FILE_FAILURE_KEYS: Readonly<Record<PickFailure, TextKey>> = {
  'not-ready': 'conv.contacts.op.failed',
  'space-not-open': 'conv.file.err.space-not-open',
  'source-unreadable': 'conv.file.err.unreadable',
  'too-large': 'conv.file.err.too-large',
  'source-uncertain': 'conv.file.err.uncertain',
};

const FILE_SOURCE_KEYS: Readonly<Record<PickedForSend['source'], TextKey>> = {
  local: 'conv.file.source.local',
  space: 'conv.file.source.space',
  assets: 'conv.file.source.assets',
};

/**
 * The picked file exists only in the 'confirm' step, so the summary can't be drawn without one. A
 * null `folderId` is where the asset list starts.
 */
type Step =
  | { kind: 'source' }
  | { kind: 'assets'; folderId: string | null }
  | { kind: 'confirm'; picked: PickedForSend };

interface Recipient {
  recipientName: string;
  recipientAvatar?: string;
}

export interface AddFileDialogProps extends Recipient {
  vaultReady: boolean;
  onClose: () => void;
  /** From here on the token is the caller's. */
  onConfirm: (token: string) => void;
}

/** Open for as long as it is mounted. However it goes away, a file that was picked and not confirmed is released. */
export function AddFileDialog({ vaultReady, onClose, onConfirm, ...recipient }: AddFileDialogProps) {
  const titleId = useId();
  const [step, setStep] = useState<Step>({ kind: 'source' });
  const [error, setError] = useState<TextKey | null>(null);
  const [busy, setBusy] = useState(false);
  // Holds the token of the picked file apart from `step`. The two have to change together, as
  // `back` and `confirm` do.
  const held = useHeldToken(cvlClient.conversation.releasePicked);

  // Takes a request that is already running, so local files, the space and assets share one path.
  // `busy` blocks the other choices and Escape until the answer is in.
  async function pick(request: Promise<PickForSendResult>) {
    setBusy(true);
    setError(null);
    // A rejected request is turned into an ordinary failure, so this never throws for it and
    // `busy` is cleared below. The result can also be missing, hence the `?.` further on; then the
    // step stays as it was and no error appears.
    const result = await held.pick(() =>
      request.catch(() => ({ state: 'failed', reason: 'source-unreadable' }) as const),
    );
    setBusy(false);
    if (result?.state === 'failed') setError(ADD_FILE_FAILURE_KEYS[result.reason]);
    if (result?.state === 'picked') setStep({ kind: 'confirm', picked: result });
  }

  // Goes to the choice of source from either later step, even from deep inside the asset folders.
  // The token is released before the step that shows its file is dropped.
  function back() {
    held.release();
    setError(null);
    setStep({ kind: 'source' });
  }

  function confirm() {
    // Being in the confirm step isn't enough: the token must still be held, or the caller would be
    // given one that this dialog no longer owns.
    if (step.kind !== 'confirm' || !held.holds(step.picked.token)) return;
    // Forgetting comes before `onConfirm`, which may unmount the dialog. In the other order, the
    // release on unmount could hit a token that the caller has just taken over.
    held.forget();
    onConfirm(step.picked.token);
  }

  return (
    <Dialog open labelledBy={titleId} onEscape={busy ? undefined : onClose} data-testid="add-file-dialog">
      <DialogTitle
        id={titleId}
        icon={<AttachFileIcon />}
        subtitle={<Verbatim>{lookup('conv.file.subtitle', { name: recipient.recipientName })}</Verbatim>}
      >
        {lookup('conv.file.title')}
      </DialogTitle>
      <DialogContent className="cvl-file-dialog">
        {step.kind === 'source' && (
          <Sources
            busy={busy}
            vaultReady={vaultReady}
            onPick={(at) => void pick(cvlClient.conversation.pickFileForSend({ at }))}
            onAssets={() => {
              setError(null);
              setStep({ kind: 'assets', folderId: null });
            }}
          />
        )}
        {step.kind === 'assets' && (
          <Assets
            folderId={step.folderId}
            busy={busy}
            onOpenFolder={(folderId) => setStep({ kind: 'assets', folderId })}
            onPick={(assetId) => void pick(cvlClient.conversation.pickAssetForSend({ assetId }))}
          />
        )}
        {step.kind === 'confirm' && <Summary picked={step.picked} {...recipient} />}
        {error && (
          <Alert ref={reveal} severity="error" data-testid="add-file-error">
            {lookup(error)}
          </Alert>
        )}
      </DialogContent>
      <DialogActions>
        {step.kind === 'source' ? (
          <Button key="cancel" disabled={busy} onClick={onClose} data-testid="add-file-cancel">
            {lookup('conv.file.cancel')}
          </Button>
        ) : (
          <Button key="back" disabled={busy} onClick={back} data-testid="add-file-back">
            {lookup('conv.file.back')}
          </Button>
        )}
        {step.kind === 'confirm' && (
          <Button variant="filled" onClick={confirm} data-testid="add-file-confirm">
            {lookup('conv.file.confirm')}
          </Button>
        )}
      </DialogActions>
    </Dialog>
  );
}

interface SourcesProps {
  busy: boolean;
  vaultReady: boolean;
  onPick: (at: 'local' | 'space') => void;
  onAssets: () => void;
}

/**
 * A source that can't be used now stays visible without a click handler, and for the space and the
 * assets the description says why. While `busy`, all three lose their handlers but keep their
 * descriptions.
 */
function Sources({ busy, vaultReady, onPick, onAssets }: SourcesProps) {
  // Read live from the runtime, so the card changes if the space is opened or closed while the
  // dialog is up.
  const spaceOpen = useAtomSelector(useRuntime().atoms.get('space.status'), ({ kind }) => kind === 'open');
  return (
    <>
      <SourceCard
        icon={<ComputerIcon />}
        title={lookup('conv.file.from-local')}
        desc={lookup('conv.file.from-local.desc')}
        onClick={busy ? undefined : () => onPick('local')}
        testId="add-file-local"
      />
      <SourceCard
        icon={<WorkspaceModuleIcon />}
        title={lookup('conv.file.from-space')}
        desc={lookup(spaceOpen ? 'conv.file.from-space.desc' : 'conv.file.from-space.closed')}
        onClick={spaceOpen && !busy ? () => onPick('space') : undefined}
        testId="add-file-space"
      />
      <SourceCard
        icon={<AttachFileIcon />}
        title={lookup('conv.file.from-assets')}
        desc={lookup(vaultReady ? 'conv.file.from-assets.desc' : 'conv.file.from-assets.unavailable')}
        onClick={vaultReady && !busy ? onAssets : undefined}
        testId="add-file-assets"
      />
    </>
  );
}

interface AssetsProps {
  folderId: string | null;
  busy: boolean;
  onOpenFolder: (id: string | null) => void;
  onPick: (assetId: string) => void;
}

function Assets({ folderId, ...picker }: AssetsProps) {
  // The folder is the key of the question, so opening another folder asks again.
  const read = useAnswer(folderId ?? '', () => cvlClient.vault.list({ folderId }));
  // The answer must be for the folder now asked for; after a move from folder A to B, a listing of
  // A is not shown as B's. Until it fits, and also when the read failed, the picker gets null.
  const listing = read !== 'failed' && read?.ok && read.listing.folderId === folderId ? read.listing : null;
  return <AssetPickerList listing={listing} {...picker} />;
}

/**
 * The closing note depends on the source: assets have a text of their own, while local files and
 * files from the space share the one about a copy.
 */
function Summary({ picked, recipientName, recipientAvatar }: Recipient & { picked: PickedForSend }) {
  const { fileName, extension, size, source } = picked;
  return (
    <>
      <div className="cvl-file-dialog__summary" data-testid="add-file-summary">
        <section className="cvl-file-dialog__card" aria-label={lookup('conv.file.field.name')}>
          <FileKindIcon kind={fileIconKind(extension)} width={36} height={36} />
          <div>
            <Verbatim className="cvl-person__name">{fileName}</Verbatim>
            <p className="cvl-person__secondary">{`${formatBytes(size)} · ${lookup(FILE_SOURCE_KEYS[source])}`}</p>
          </div>
        </section>
        <FlowArrowIcon width={24} height={24} />
        <section className="cvl-file-dialog__card" aria-label={lookup('conv.file.field.to')}>
          <Person
            size={36}
            name={recipientName}
            avatarSrc={recipientAvatar}
            secondary={lookup('conv.file.recipient.note')}
          />
        </section>
      </div>
      <p>{lookup(source === 'assets' ? 'conv.file.note.asset' : 'conv.file.note.copy')}</p>
    </>
  );
}
