// @vitest-environment jsdom
import { lookup, type TextKey } from '@corvel/i18n';
import type { Runtime } from '@corvel/page-runtime';
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { act, cleanup, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react';
import { type ReactNode, StrictMode } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { GIB, MIB } from '#shared/storage-sizes';
import type { VaultExportPick, VaultImportResult, VaultStatus } from '#shared/vault';
import type { PreviewResult } from '#shared/vault-preview';
import { SAMPLE_SOURCE, sampleVault } from '../gallery/sample-vault';
import { closeDataRecovery, requestAssetImport, SnackbarStack, useDataRecoveryOpen } from '../kit';
import { type Answers, BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { heldForAll } from '../runtime/held-answer';
import { AssetDetailPage } from './asset-detail-page';
import { AssetExportPage } from './asset-export-page';
import { AssetReplacePage } from './asset-replace-page';
import { VAULT_PREVIEW_SAMPLES } from './samples';
import { VaultImportPage } from './vault-import-page';
import { VaultModule } from './vault-module';
import { loadVaultScreen } from './vault-screen';
import { vaultStatusView } from './vault-status';
import { WorkCopyPage } from './work-copy-page';

/**
 * Both are made anew for each test, so neither requests nor atom values carry over.
 */
let bridge: BridgeStandIn;
let runtime: Runtime;
/**
 * Stands in for several callbacks at once; where a page gets it twice, the arguments of the call
 * tell which one was used.
 */
const onBack = vi.fn();

// The usual ground: a vault that is ready and a drive that is open. A test that needs another
// state sets the atom before it renders.
beforeEach(() => {
  bridge = new BridgeStandIn(sampleVault()).install();
  runtime = createClientRuntime();
  runtime.atoms.get('vault.status').set({ kind: 'ready', empty: false });
  runtime.atoms.get('space.status').set({ kind: 'open', drive: 'M:', capacity: null });
  onBack.mockClear();
});
// Unmounts what the test rendered, so the next one does not find its leftovers in the document.
afterEach(cleanup);

/**
 * The answers go in before the render because pages send requests as they mount. StrictMode mounts
 * effects twice in development, so a count of one request also shows that the second mount sent
 * none.
 */
function show(page: ReactNode, answers: Answers = {}) {
  bridge.answer(answers);
  return render(page, {
    wrapper: ({ children }) => (
      <StrictMode>
        <RuntimeProvider runtime={runtime}>
          <SnackbarStack>{children}</SnackbarStack>
        </RuntimeProvider>
      </StrictMode>
    ),
  });
}

/**
 * A call that rejects tells the page nothing about what happened, unlike a refusal, which is a
 * definite answer.
 */
const lost = () => Promise.reject(new Error('no answer'));
/**
 * The const type parameter keeps the literal: refusal('busy') answers { state: 'failed', reason:
 * 'busy' } with the reason typed as 'busy', not as string.
 */
const refusal =
  <const Reason extends string>(reason: Reason) =>
  () => ({ state: 'failed' as const, reason });

/**
 * Finds all matches, since the same text may stand in several places, such as a title and a
 * button.
 */
const sees = (key: TextKey) => screen.findAllByText(lookup(key));
const click = async (testId: string) => fireEvent.click(await screen.findByTestId(testId));
/**
 * Takes the last match that lies inside a button, so a heading or message with the same words is
 * passed over. The click bubbles from the text up to the button.
 */
const press = async (key: TextKey) =>
  fireEvent.click((await sees(key)).findLast((text) => text.closest('button')) as Element);
/**
 * For buttons that carry a label but no visible text, which `press` could not find.
 */
const pressIcon = async (key: TextKey) =>
  fireEvent.click(await screen.findByLabelText(lookup(key), { selector: 'button' }));
const field = (key: TextKey) => screen.findByLabelText<HTMLInputElement>(lookup(key), { selector: 'input' });
const type = async (key: TextKey, value: string) => fireEvent.change(await field(key), { target: { value } });
/**
 * `act` lets React finish the renders that the new status causes before the test goes on.
 */
const setStatus = (status: VaultStatus) => act(() => runtime.atoms.get('vault.status').set(status));
const open = async (name: string) => fireEvent.doubleClick(await screen.findByTitle(name));

/**
 * The title leads to its row, and the first button in that row opens the menu.
 */
async function menuOf(name: string, entry: TextKey) {
  fireEvent.click((await screen.findByTitle(name)).closest('li')!.querySelector('button')!);
  await press(entry);
}

/**
 * Goes through the home page as a user would, and ends when the cards are there.
 */
async function browse(answers?: Answers) {
  show(<VaultModule />, answers);
  await press('assets.home.view-all');
  await screen.findByTestId('asset-grid-cards');
}

describe('the first page', () => {
  // Tests the mapping alone, without rendering; null means that the state offers no action.
  it.each([
    [{ kind: 'no-card' }, 'assets.state.no-card.title', 'recheck-connection'],
    [{ kind: 'checking' }, 'assets.state.checking.title', null],
    [{ kind: 'card-fault' }, 'drawer.card-status.unavailable.main', 'recheck-card'],
    [{ kind: 'pin-required' }, 'space.state.pin-required.title', null],
  ] as const)('a card %o is told as %s and offers %s', (card, title, action) =>
    expect(vaultStatusView({ kind: 'card', card })).toMatchObject({ status: { title, action } }),
  );

  // The PIN request is never answered, so it must be the change of status that closes the dialog.
  // Afterwards the home page shows, neither the list that was open before nor the import asked for
  // meanwhile.
  it('takes the place of any page while the PIN is due, and stays after it', async () => {
    await browse({ 'vault.verifyPin': heldForAll<never>().ask });
    setStatus({ kind: 'pin-required' });
    act(requestAssetImport);
    await press('assets.action.verify-pin');
    await screen.findByTestId('pin-verify-dialog');
    setStatus({ kind: 'ready', empty: false });
    await sees('assets.home.recent');
    await waitFor(() => expect(screen.queryByTestId('pin-verify-dialog')).toBeNull());
  });

  // The first check is held open, so the second press falls within it and must add no request.
  it('checks again once, however often it is asked meanwhile', async () => {
    setStatus({ kind: 'read-failed' });
    show(<VaultModule />, { 'vault.recheck': heldForAll<never>().ask });
    await press('space.action.recheck-status');
    await press('space.action.recheck-status');
    expect(bridge.sent('vault.recheck')).toHaveLength(1);
  });

  // The hook is rendered apart from the module, yet sees it open the recovery: the two share state
  // outside the component tree.
  it('leads back to the check of a replacement card’s data, without which it stays shut', async () => {
    const { result: checkOpen } = renderHook(useDataRecoveryOpen);
    const entry = { state: 'verify', access: 'verified', materials: 'pending' } as const;
    setStatus({ kind: 'unknown' });
    show(<VaultModule />, { 'vault.recheck': () => ({ kind: 'unknown' }), 'recovery.entry': () => entry });
    await press('space.action.recheck-status');
    await waitFor(() => expect(checkOpen.current).toBe(true));
    // That shared state would outlast the test, as cleanup only unmounts, so it is closed by hand.
    act(closeDataRecovery);
  });

  // The sample is cut down to its folders and one asset. The folder and tag texts are awaited
  // first, because an empty list of preview requests proves nothing until the quick view has
  // loaded.
  it("looks up a recent file's folder for its quick view, and asks for no PDF", async () => {
    show(
      <VaultModule />,
      sampleVault(VAULT_PREVIEW_SAMPLES.filter(({ kind, id }) => kind === 'folder' || id === 'a-service')),
    );
    await click('asset-home-recent');
    await screen.findByText('2026');
    await sees('assets.tag.signed');
    expect(bridge.sent('vault.preview')).toEqual([]);
  });

  // The request is made before the module exists, so it has to be kept until the first render
  // takes it up.
  it('opens at the import that another screen has asked for', async () => {
    requestAssetImport();
    show(<VaultModule />);
    await pressIcon('assets.import.back-page');
    await screen.findByTestId('vault-home-page');
  });
});

describe('folders', () => {
  // 'doc' finds Docs from outside but nothing within it, so the no-match text proves that the
  // search came along into the folder.
  it('keeps the search from folder to folder, and goes to the top from one that is gone', async () => {
    await browse();
    await type('assets.search.placeholder', 'doc');
    await open('Docs');
    await sees('conv.file.assets.no-match');
    await type('assets.search.placeholder', '');
    // Keeps the sample's own answer for the root. Requests that name a folder are refused, so a
    // page that reached Foods must have asked for the root again.
    const { 'vault.list': list } = sampleVault();
    bridge.answer({
      'vault.list': (asked) => (asked.folderId ? { ok: false, reason: 'folder-not-found' } : list!(asked)),
    });
    await open('合同');
    await screen.findByTitle('Foods');
  });

  // The last column counts how often the list is read again. The name conflict and the depth
  // refusal cause no reload; a failure, a lost answer and a success each cause one.
  it.each([
    [refusal('name-conflict'), 'assets.folder.name-conflict', 0],
    [refusal('too-deep'), 'assets.folder.too-deep', 0],
    [refusal('io-failed'), 'assets.folder.op-failed', 1],
    [lost, 'assets.folder.op-unknown', 1],
    [() => ({ state: 'completed' }) as const, 'assets.folder.created', 1],
  ] as const)('tells of a new folder (%#)', async (answer, text, reloads) => {
    await browse({ 'vault.createFolder': answer });
    // Taken after browsing, so that the reads made on the way there do not count as reloads.
    const read = bridge.sent('vault.list').length;
    await press('assets.action.new-folder');
    await type('assets.folder.name', '  ');
    await press('assets.folder.create');
    await sees('assets.folder.name-required');
    // The spaces around the name are sent as typed, and two submits in a row must make one
    // request.
    await type('assets.folder.name', ' 新 ');
    const { form } = await field('assets.folder.name');
    fireEvent.submit(form!);
    fireEvent.submit(form!);
    await sees(text);
    expect(bridge.sent('vault.createFolder')).toEqual([{ parentId: null, name: ' 新 ' }]);
    await waitFor(() => expect(bridge.sent('vault.list')).toHaveLength(read + reloads));
  });

  // Docs is refused on the spot, so the single delete request at the end is the one for Foods.
  it('asks before deleting an empty folder, and refuses a full one without asking', async () => {
    await browse();
    await menuOf('Docs', 'assets.menu.delete');
    await sees('assets.folder.not-empty');
    await menuOf('Foods', 'assets.menu.delete');
    await press('assets.folder.delete.confirm');
    await sees('assets.folder.deleted');
    expect(bridge.sent('vault.deleteFolder')).toEqual([{ folderId: 'f-foods' }]);
  });

  // The export is cancelled twice, from the menu and from the asset's page, and each time the
  // place it was started from returns. Going back from the asset then puts the focus on its row.
  it('leads back from an export to where it was chosen, and on to the row', async () => {
    await browse({ 'vault.pickExport': () => ({ state: 'cancelled' }) });
    await open('Docs');
    await menuOf('资料清单.txt', 'assets.export.action');
    await waitFor(() => expect(bridge.sent('vault.pickExport')).toHaveLength(1));
    await open('资料清单.txt');
    await click('vault-detail-export');
    await screen.findByTestId('vault-detail-export');
    await pressIcon('assets.detail.back');
    await waitFor(() => expect(document.activeElement?.closest('li')?.textContent).toContain('资料清单'));
  });

  // The walk passes two folders and a file, and the empty list of requests shows that all of it
  // came from the samples.
  it('shows the samples without a request where the flag asks for them', async () => {
    bridge.install({ vaultPreview: 'list' });
    const Screen = await loadVaultScreen();
    show(<Screen />);
    for (const name of ['Docs', '证件', '护照首页.jpg']) await open(name);
    await screen.findByText('Docs / 证件');
    expect(bridge.requests).toEqual([]);
  });
});

describe("an asset's page", () => {
  const page = <AssetDetailPage assetId="a-notes" onBack={onBack} />;

  // Opens the deletion and confirms it; the answers decide what follows.
  async function deleteIt(answers: Answers) {
    show(page, answers);
    await click('vault-detail-delete');
    await click('vault-delete-confirm');
  }

  // The page's own preview is still loading, so the first deletion is refused as busy.
  it('deletes once its own preview has let go of the asset', async () => {
    const preview = heldForAll<PreviewResult>();
    await deleteIt({ 'vault.preview': preview.ask, 'vault.deleteAsset': refusal('busy') });
    await sees('assets.delete.running');
    // The new answer must be in place before the preview is let go, since that triggers the second
    // try. Two requests and one call of `onBack` show that the retry happened once.
    bridge.answer({ 'vault.deleteAsset': () => ({ state: 'completed' }) });
    await preview.give({ ok: false, reason: 'unreadable' });
    await sees('assets.delete.done');
    expect([bridge.sent('vault.deleteAsset').length, onBack.mock.calls.length]).toEqual([2, 1]);
  });

  // A pending deletion is told as done, and an asset still present as a failure. The count shows
  // that the check does not send the deletion again.
  it.each([
    ['pending', 'assets.delete.done'],
    ['present', 'assets.delete.failed.title'],
  ] as const)('checks a deletion whose answer was lost: %s', async (state, text) => {
    await deleteIt({ 'vault.deleteAsset': lost, 'vault.checkDelete': () => ({ state }) });
    await press('assets.delete.check');
    await sees(text);
    expect(bridge.sent('vault.deleteAsset')).toHaveLength(1);
  });

  it('keeps a refused name in the dialog, and shows the accepted one', async () => {
    show(page, { 'vault.updateAsset': refusal('name-conflict') });
    await pressIcon('assets.rename.title');
    await press('assets.folder.rename.save');
    await type('assets.import.name', '另一个');
    await sees('assets.rename.conflict');
    // Brings back the sample answers, so the same name is now accepted. The heading is awaited,
    // which the dialog's input cannot satisfy.
    bridge.answer(sampleVault());
    await press('assets.folder.rename.save');
    await screen.findByText('另一个', { selector: 'h2' });
  });

  // Choosing no category sends null rather than leaving the field out. The refused tag change must
  // then cause one more read of the asset than before.
  it('files it under no category, and reads it again when a tag is gone', async () => {
    show(page);
    fireEvent.click(await field('assets.kind.label'));
    await press('assets.detail.uncategorized');
    await screen.findByDisplayValue(lookup('assets.detail.uncategorized'));
    const read = bridge.sent('vault.asset').length;
    bridge.answer({ 'vault.updateAsset': refusal('label-not-found') });
    await press('assets.tag.legal');
    await sees('assets.detail.label-gone');
    expect(bridge.sent('vault.updateAsset').map(({ change }) => change)).toEqual([
      { kind: 'category', categoryId: null },
      { kind: 'tags', tagIds: ['t-legal'] },
    ]);
    await waitFor(() => expect(bridge.sent('vault.asset')).toHaveLength(read + 1));
  });

  // The extension is empty while the name ends in .bat, so the page cannot rely on the extension
  // alone. The delete button is awaited first, or the open button could be missing simply because
  // nothing has loaded.
  it('offers no application for what Windows would run', async () => {
    show(
      page,
      sampleVault([{ id: 'a-notes', kind: 'file', name: 'run.bat', extension: '', size: 1, modifiedAt: '' }]),
    );
    await screen.findByTestId('vault-detail-delete');
    expect(screen.queryByTestId('vault-detail-open')).toBeNull();
  });

  // The last column counts the copies opened: one when the drive opens, none when it fails. The
  // drive is asked for without an Explorer window in both cases.
  it.each([
    [{ kind: 'open', drive: 'M:', capacity: null }, 'assets.open.done', 1],
    [{ kind: 'open-failed' }, 'space.state.open-failed.title', 0],
  ] as const)('opens the drive before the application: %o', async (status, text, copies) => {
    runtime.atoms.get('space.status').set({ kind: 'not-open' });
    show(page, { 'space.open': () => ({ needsPin: false, status }) });
    await click('vault-detail-open');
    await click('vault-open-confirm');
    await sees(text);
    expect([bridge.sent('space.open'), bridge.sent('vault.openWithApp').length]).toEqual([
      [{ explorer: false }],
      copies,
    ]);
  });

  // The drive is open from the setup, so the refusal cannot be put down to it.
  it('says that no copy was made when the drive is open and the place on it is uncertain', async () => {
    show(page, { 'vault.openWithApp': refusal('uncertain') });
    await click('vault-detail-open');
    await click('vault-open-confirm');
    await sees('assets.open.copy-failed');
  });
});

describe('import', () => {
  // Ends at the confirm stage, where the name field first appears, and returns the render result
  // so that a test can take the page away.
  async function pick(answers?: Answers) {
    const shown = show(<VaultImportPage folderId="f-docs" onExit={onBack} onDone={onBack} />, answers);
    await click('import-source-local');
    await field('assets.import.name');
    return shown;
  }

  // The first four refusals can be mended and stay in the form. 'io-failed' has no text of its own
  // and shows the general one, while a lost answer counts as interrupted and not as failed.
  it.each([
    [refusal('name-conflict'), 'assets.import.name-conflict', 'confirm'],
    [refusal('name-trailing-dot'), 'assets.name.trailing-dot', 'confirm'],
    [refusal('folder-not-found'), 'assets.import.folder-gone', 'confirm'],
    [refusal('space-unknown'), 'assets.storage.space-unknown', 'confirm'],
    [refusal('token-expired'), 'assets.import.changed', 'failed'],
    [refusal('io-failed'), 'assets.import.failed.desc', 'failed'],
    [lost, 'assets.import.interrupted.desc', 'interrupted'],
  ] as const)('tells what went wrong (%#)', async (answer, text, stage) => {
    await pick({ 'vault.importPicked': answer });
    await click('vault-import-submit');
    await sees(text);
    expect(screen.getByTestId('vault-import-page').dataset.state).toBe(stage);
  });

  it('waits for room on the disk, and sends what was chosen', async () => {
    await pick({ 'vault.checkImportSpace': () => ({ state: 'insufficient', hostFreeBytes: MIB }) });
    await sees('assets.storage.disk-space');
    // Submits the form directly, past the disabled button. The single import request at the end
    // shows that this attempt was ignored.
    fireEvent.submit((await field('assets.import.name')).form!);
    // One GiB is enough to import but still low, so the error gives way to the mild warning and
    // the submit opens.
    bridge.answer({ 'vault.checkImportSpace': () => ({ state: 'ok', hostFreeBytes: GIB }) });
    await press('assets.storage.recheck');
    await sees('assets.storage.host-attention');
    await press('assets.tag.signed');
    await click('vault-import-submit');
    await press('assets.import.back');
    expect(bridge.sent('vault.importPicked')).toEqual([
      {
        token: 'src-1',
        name: SAMPLE_SOURCE.baseName,
        folderId: 'f-docs',
        categoryId: 'c-document',
        tagIds: ['t-signed'],
      },
    ]);
    // One call, with the folder and the new asset, shows that the page left through `onDone` and
    // not through `onExit`.
    expect(onBack.mock.calls).toEqual([['f-docs', 'a-lease']]);
  });

  it('checks an unknown outcome instead of importing again', async () => {
    await pick({
      'vault.importPicked': () => ({ state: 'unknown', opId: 'imp-1' }),
      'vault.checkImport': () => ({ state: 'incomplete' }),
    });
    await click('vault-import-submit');
    await press('assets.import.check');
    await sees('assets.import.failed.title');
    expect(bridge.sent('vault.checkImport')).toEqual([{ opId: 'imp-1' }]);
  });

  it('gives the file back when it is left', async () => {
    // Rendering null unmounts the page, and the token must go back exactly once.
    (await pick()).rerender(null);
    expect(bridge.sent('vault.releaseSource')).toEqual([{ token: 'src-1' }]);
  });

  it.each([
    [{ kind: 'ready', empty: false }, 'assets.import.unknown.title'],
    [{ kind: 'card', card: { kind: 'no-card' } }, 'assets.import.interrupted.title'],
  ] as const)('lets a running import keep its file when it is left: %o', async (status, text) => {
    // The import is never answered, so it is still running when the page goes.
    const { rerender } = await pick({ 'vault.importPicked': heldForAll<VaultImportResult>().ask });
    await click('vault-import-submit');
    // Waits for progress to reach the form, which proves that the import has begun before the page
    // is taken away.
    await screen.findByText(/42%/);
    // Must come before the unmount, because the page reads the vault status at that moment to
    // choose its message.
    setStatus(status);
    rerender(null);
    await sees(text);
    expect(bridge.sent('vault.releaseSource')).toEqual([]);
  });
});

describe('replacing', () => {
  // The jpeg extension matters: the tests below pass 'jpg' as the same format and 'png' as
  // another.
  const asset = { id: 'a-lake', name: '青海湖', extension: 'jpeg', size: 1, folderId: 'f-docs' };
  const onSaveAsNew = vi.fn();

  async function pick(extension: string, answers?: Answers) {
    show(<AssetReplacePage asset={asset} onBack={onBack} onSaveAsNew={onSaveAsNew} />, {
      'vault.pickSource': () => ({ ...SAMPLE_SOURCE, extension }),
      ...answers,
    });
    await click('replace-source-local');
  }

  // The file is released because the import of a new asset starts with its own pick; the callback
  // gets the folder of the old asset.
  it('gives back a file of another format, and offers to keep it as a new asset', async () => {
    await pick('png');
    await press('assets.replace.save-as-new');
    expect([bridge.sent('vault.releaseSource'), onSaveAsNew.mock.calls]).toEqual([
      [{ token: 'src-1' }],
      [['f-docs']],
    ]);
  });

  // A lost answer and 'pending-check' lead to the same check. When that finds nothing the page
  // goes back, and the single request shows that no second replacement was tried.
  it.each([lost, refusal('pending-check')])('checks an outcome that is not known (%#)', async (answer) => {
    await pick('jpg', {
      'vault.replacePicked': answer,
      'vault.checkReplace': () => ({ state: 'not-found' }),
    });
    await click('vault-replace-confirm');
    await press('assets.replace.check');
    await waitFor(() => expect(onBack).toHaveBeenCalledOnce());
    expect(bridge.sent('vault.replacePicked')).toEqual([{ token: 'src-1', assetId: 'a-lake' }]);
  });

  it.each([
    ['replaced', 'assets.replace.done.title'],
    ['unchanged', 'assets.replace.failed.title'],
  ] as const)('tells after the check that the asset is %s', async (state, title) => {
    // The asset is an empty filler, cast because this test looks at the title alone.
    await pick('jpg', {
      'vault.replacePicked': lost,
      'vault.checkReplace': () => ({ state, asset: {} as never }),
    });
    await click('vault-replace-confirm');
    await press('assets.replace.check');
    await sees(title);
  });
});

describe('copies', () => {
  const props = { assetId: 'a-lease', assetName: '合同', onBack };

  // The page is unmounted at once, with the dialog still open. The place picked later has no page
  // to use it, so its token must go back without `onBack` being called.
  it('opens the dialog once, and gives back a place that is picked after the page has gone', async () => {
    const dialog = heldForAll<VaultExportPick>();
    show(<AssetExportPage {...props} />, { 'vault.pickExport': dialog.ask }).unmount();
    await dialog.give({ state: 'picked', token: 'late', fileName: 'a', location: 'D:\\' });
    await waitFor(() => expect(bridge.sent('vault.releaseExport')).toEqual([{ token: 'late' }]));
    expect([bridge.sent('vault.pickExport').length, onBack.mock.calls]).toEqual([1, []]);
  });

  // A completed export offers to show the file, a missing one to pick again, and a different one
  // leaves the check available.
  it.each([
    ['completed', 'assets.export.reveal'],
    ['absent', 'assets.export.repick'],
    ['different', 'assets.export.check'],
  ] as const)('after an unknown export, the check "%s" leads to %s', async (state, next) => {
    show(<AssetExportPage {...props} />, {
      'vault.exportPicked': lost,
      'vault.checkExport': () => ({ state }),
    });
    await click('vault-export-confirm');
    await press('assets.export.check');
    // Waits for the button to be enabled, because in the 'different' case the same check button
    // was there before the answer came.
    await waitFor(() => expect(screen.getByText(lookup(next)).closest('button')?.disabled).toBe(false));
    expect([bridge.sent('vault.exportPicked').length, bridge.sent('vault.checkExport').length]).toEqual([
      1, 1,
    ]);
  });

  // An empty list of requests shows that the page stops at the state of the drive, before asking
  // for a place.
  it('shows no dialog for a work copy while the drive cannot be opened', async () => {
    runtime.atoms.get('space.status').set({ kind: 'old-file' });
    show(<WorkCopyPage {...props} />);
    await sees('space.old-file.title');
    expect(bridge.requests).toEqual([]);
  });

  it.each([
    [{ kind: 'open', drive: 'M:', capacity: null }, 'assets.work.failed.title'],
    [{ kind: 'not-open' }, 'space.state.not-open.title'],
  ] as const)(
    'blames the drive for a refused work copy only when it is not open: %o',
    async (space, text) => {
      show(<WorkCopyPage {...props} />, { 'vault.createWorkCopy': refusal('space-unavailable') });
      // The field appears once a place has been picked, so the status changes after that and
      // before the copy is created.
      await field('assets.work.field.name');
      act(() => runtime.atoms.get('space.status').set(space));
      await press('assets.work.create');
      await sees(text);
    },
  );

  // Covers three rounds: a blank name stopped on the page, a name that is taken, and an answer
  // that is lost and then checked.
  it('keeps the place of a work copy while its name is mended', async () => {
    show(<WorkCopyPage {...props} />, { 'vault.createWorkCopy': refusal('target-exists') });
    await type('assets.work.field.name', ' ');
    await press('assets.work.create');
    await sees('assets.import.name-required');
    await type('assets.work.field.name', '甲');
    await press('assets.work.create');
    await sees('assets.work.conflict');
    bridge.answer({ 'vault.createWorkCopy': lost, 'vault.checkWorkCopy': () => ({ state: 'completed' }) });
    await type('assets.work.field.name', ' 乙');
    await press('assets.work.create');
    await press('assets.work.check');
    await sees('assets.work.done.title');
    // Both requests carry the token of the first pick, and the second name keeps its leading
    // space. The blank name sent nothing, and the check made no third copy.
    expect(bridge.sent('vault.createWorkCopy')).toEqual(
      ['甲', ' 乙'].map((name) => ({ token: 'work-1', name })),
    );
  });
});
