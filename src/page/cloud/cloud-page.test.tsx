// @vitest-environment jsdom
import { lookup, type TextKey } from '@corvel/i18n';
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { act, cleanup, render, screen, waitFor, within } from '@testing-library/react';
import user from '@testing-library/user-event';
import { StrictMode } from 'react';
import { afterEach, describe, expect, it } from 'vitest';
import type { CloudChangeResult, CloudListResult, CloudTargetPick } from '#shared/cloud';
import type { VaultStatus } from '#shared/vault';
import { SnackbarStack } from '../kit';
import { type Answers, BridgeStandIn } from '../runtime/bridge-stand-in';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { CloudPage } from '.';
import { SAMPLE_CLOUD, SAMPLE_FILE, SAMPLE_QUOTA, SAMPLE_UPLOADING, sampleItem } from './sample-cloud';

afterEach(cleanup);

/**
 * Replaced by each `start`. Tests read the sent requests from it and change its answers midway.
 */
let bridge: BridgeStandIn;

/**
 * The given answers override the sample ones key by key. The vault is ready unless told otherwise,
 * so most tests begin past the gate.
 */
function start(answers: Answers = {}, vault: VaultStatus = { kind: 'ready', empty: false }) {
  bridge = new BridgeStandIn({ ...SAMPLE_CLOUD, ...answers }).install();
  // Made after the bridge is installed, so that requests from the runtime or the page meet the
  // prepared answers.
  const runtime = createClientRuntime();
  // `void` makes the callback return undefined, which keeps `act` synchronous.
  const setVault = (status: VaultStatus) => act(() => void runtime.atoms.get('vault.status').set(status));
  // Set before the first render, or the page would first appear with whatever status the atom
  // starts from.
  setVault(vault);
  render(
    <StrictMode>
      <RuntimeProvider runtime={runtime}>
        <SnackbarStack>
          <CloudPage />
        </SnackbarStack>
      </RuntimeProvider>
    </StrictMode>,
  );
  return { setVault };
}

/**
 * Gives the same items for whichever folder is asked.
 */
const listing = (...items: ReturnType<typeof sampleItem>[]): Answers => ({
  'cloud.list': () => ({ ok: true, items }),
});
const quota = (change: object): Answers => ({
  'cloud.status': () => ({ kind: 'ready', quota: { ...SAMPLE_QUOTA, ...change } }),
});
/**
 * Rejects when the text doesn't turn up in time, so awaiting it is already an assertion. Several
 * matches are fine.
 */
const shows = (key: TextKey, params?: Record<string, string>) => screen.findAllByText(lookup(key, params));
/**
 * Takes the last match, so when several buttons share a name, the one latest in the document is
 * pressed.
 */
const button = async (key: TextKey) =>
  (await screen.findAllByRole('button', { name: lookup(key) })).at(-1) as HTMLButtonElement;
const field = (key: TextKey) => screen.findByLabelText<HTMLInputElement>(lookup(key));
/**
 * Doesn't wait and gives an empty list when there are no rows, so callers wrap it in `waitFor`
 * while a listing is still on its way.
 */
const rowNames = () =>
  screen.queryAllByTestId('asset-list-row').map((row) => row.querySelector('td')?.textContent);

async function press(...keys: TextKey[]) {
  for (const key of keys) {
    // A click on a disabled button would do nothing and the test would fail further on, so each
    // button must be enabled first. It is looked up again for the click, as a render may have
    // replaced it.
    await waitFor(async () => expect((await button(key)).disabled).toBe(false));
    await user.click(await button(key));
  }
}

/** From the first page, over the menu of the folder's only row. */
async function choose(entry: TextKey) {
  await press('cloud.home.view-all');
  // `findByTestId` rejects when it meets two matches, so the answers must list exactly one item
  // that gets a row.
  await user.click(await screen.findByTestId('asset-row-more'));
  await user.click(await screen.findByRole('menuitem', { name: lookup(entry) }));
}

async function retype(key: TextKey, keys: string) {
  // The field is cleared first because `type` adds to what it holds. `{Enter}` in the keys is a
  // key press, not text.
  await user.clear(await field(key));
  await user.type(await field(key), keys);
}

describe('the gate', () => {
  it('asks the server nothing until the PIN is verified, and lets a vault that failed pass', async () => {
    const { setVault } = start({ 'vault.verifyPin': () => ({ ok: true }) }, { kind: 'pin-required' });
    await shows('cloud.state.pin-required.desc');
    await press('assets.action.verify-pin');
    await user.keyboard('12345678{Enter}');
    // The whole list of requests is compared, so a single cloud request sent before this point
    // would fail the test.
    await waitFor(() => expect(bridge.requests).toEqual(['vault.verifyPin']));
    // The status is changed by hand, because the answer to the PIN request doesn't set it here.
    // 'read-failed' stands for a vault that has trouble of its own but doesn't shut the cloud
    // space.
    setVault({ kind: 'read-failed' } as VaultStatus);
    await shows('cloud.home.recent');
  });
});

it('takes a PIN half typed back with the card that it was meant for', async () => {
  const { setVault } = start({}, { kind: 'pin-required' });
  await press('assets.action.verify-pin');
  await user.keyboard('1234');
  // Another status arrives while the dialog is open with four digits in it. The dialog must go,
  // and the next one must not bring them back.
  setVault({ kind: 'card', card: { kind: 'no-card' } });
  await waitFor(() => expect(screen.queryByTestId('pin-verify-dialog')).toBeNull());
  setVault({ kind: 'pin-required' });
  await press('assets.action.verify-pin');
  // Without an input the value would be undefined, not an empty text, so this also proves that the
  // dialog is open.
  expect(document.querySelector('input')?.value).toBe('');
});

describe('the first page', () => {
  it('shows the six newest files, and a quick view of one', async () => {
    start();
    // Six is CLOUD_RECENT_LIMIT. Name and size follow each other without a gap because
    // `textContent` joins the cells; the first and last rows pin down the order.
    const rows = await screen.findAllByTestId('asset-home-recent');
    expect([rows.length, rows[0]?.textContent, rows[5]?.textContent]).toEqual([
      6,
      expect.stringContaining('房屋租赁合同2.48 MB'),
      expect.stringContaining('遗嘱草稿46 KB'),
    ]);
    await user.click(rows[5]!);
    // Searched within the quick view, since the row that was clicked shows the same size.
    await within(screen.getByTestId('asset-quick-view')).findByText('46 KB');
  });

  it.each<[Answers, TextKey, TextKey]>([
    [{ 'cloud.status': () => Promise.reject(new Error()) }, 'cloud.state.offline', 'cloud.action.refresh'],
    [
      { 'cloud.status': () => ({ kind: 'provision-unknown' }) },
      'cloud.state.provision-unknown',
      'cloud.action.recheck',
    ],
    [
      { 'cloud.list': () => ({ ok: false, reason: 'not-ready' }) },
      'cloud.state.list-failed',
      'cloud.action.refresh',
    ],
  ])('says why there is no listing, and reads again (%#)', async (answers, title, action) => {
    start(answers);
    await shows(title);
    // Only the last case overrides `cloud.list`, and only there is the status good enough for a
    // listing to be asked for. In the other two the page must stop after the status.
    expect(bridge.requests.includes('cloud.list')).toBe('cloud.list' in answers);
    // The answers are mended before the button is pressed, so the content can come only from a new
    // read.
    bridge.answer(SAMPLE_CLOUD);
    await press(action);
    await shows('cloud.home.recent');
  });

  it.each<[Answers, TextKey]>([
    [quota({ availableBytes: -5 }), 'cloud.quota.full'],
    [{ 'cloud.status': () => ({ kind: 'ready', quota: null }) }, 'cloud.quota.failed'],
  ])('takes no upload without room, and says so (%#)', async (answers, text) => {
    // Both quotas fail `hasRoom`: -5 is not above zero, and null is no quota at all. They differ
    // in the text that explains it.
    start(answers);
    await shows(text);
    expect((await button('cloud.action.import')).disabled).toBe(true);
  });
});

describe('a folder', () => {
  it('is searched by name alone, and hides what has none', async () => {
    start(
      listing(sampleItem('report.pdf', 1), sampleItem('pdf notes.txt', 1), { ...SAMPLE_FILE, name: null }),
    );
    await press('cloud.home.view-all');
    // The nameless file has no row, and the two others stand in order of name although they were
    // given the other way round.
    await waitFor(() => expect(rowNames()).toEqual(['pdf notes', 'report']));
    await user.type(await field('cloud.search.placeholder'), 'PDF');
    // 'PDF' matches 'pdf notes' whatever the case, but not 'report', whose extension is pdf: the
    // extension is not searched.
    expect(rowNames()).toEqual(['pdf notes']);
  });

  it('goes up one step from a folder that is gone, and never shows a late listing', async () => {
    const [outer, inner] = [sampleItem('outer'), sampleItem('inner')];
    // Replaced further down by the `resolve` of a pending listing, which lets the test choose when
    // the answer arrives.
    let answerLate = (_result: CloudListResult) => {};
    start({
      'cloud.list': ({ parentId }) => {
        // The root holds outer, and outer holds inner, but inner itself can't be listed any more.
        if (parentId === inner.id) return { ok: false, reason: 'not-found' };
        return { ok: true, items: [parentId === null ? outer : inner] };
      },
    });
    await user.dblClick(await screen.findByTestId('asset-home-folder'));
    await user.dblClick(await screen.findByTestId('asset-list-row'));
    // The failed read of inner must be followed by one of its parent. Only the last two requests
    // are compared, which leaves out earlier reads and any that StrictMode repeats.
    await waitFor(() =>
      expect(bridge.sent('cloud.list').slice(-2)).toEqual([{ parentId: inner.id }, { parentId: outer.id }]),
    );
    await waitFor(() => expect(rowNames()).toEqual(['inner']));

    // From now on the root answers at once, while any other folder stays pending.
    bridge.answer({
      'cloud.list': ({ parentId }) =>
        parentId === null ? { ok: true, items: [outer] } : new Promise((resolve) => (answerLate = resolve)),
    });
    await user.dblClick(screen.getByTestId('asset-list-row'));
    await press('cloud.folder.root');
    await waitFor(() => expect(rowNames()).toEqual(['outer']));
    // The answer for inner arrives when the root is already shown. `act` lets React finish any
    // update it causes, so the check below would see a wrong row.
    await act(async () => answerLate({ ok: true, items: [sampleItem('late')] }));
    expect(rowNames()).toEqual(['outer']);
  });

  it.each<[CloudChangeResult | Error, TextKey]>([
    [{ state: 'failed', reason: 'name-taken' }, 'cloud.name-taken'],
    [{ state: 'failed', reason: 'name-reserved' }, 'assets.name.reserved'],
    [{ state: 'failed', reason: 'stale' }, 'cloud.rename.failed'],
    [new Error('no answer'), 'cloud.rename.unknown'],
  ])('keeps the dialog of a rename that meets %j', async (result, text) => {
    // The four cases are a reason with its own text, a naming rule, a reason that falls back to
    // the general failure, and a request without an answer, whose outcome is unknown.
    start({
      ...listing(SAMPLE_FILE),
      'cloud.rename': () => (result instanceof Error ? Promise.reject(result) : result),
    });
    await choose('cloud.menu.rename');
    // Counted before the rename, to show afterwards that a rename that fails doesn't read the
    // folder again.
    const listings = bridge.sent('cloud.list').length;
    await retype('cloud.rename.file-name', 'Summary{Enter}');
    await shows(text);
    // Only 'Summary' was typed. The extension is added back in its own case, and the revision is
    // the one that was listed.
    expect(bridge.sent('cloud.rename')).toEqual([
      { id: SAMPLE_FILE.id, rev: 1, name: 'Summary.PDF', kind: 'file' },
    ]);
    expect(bridge.sent('cloud.list')).toHaveLength(listings);
  });
});

it('counts revisions and carries the new name from the detail to a retrieve and back', async () => {
  // The listing keeps giving the old item, so the new name and revision must have travelled with
  // the route. The cancelled pick leads back to the detail, where the delete button is pressed
  // next.
  start({ ...listing(SAMPLE_FILE), 'cloud.pickTarget': () => ({ state: 'cancelled' }) });
  await choose('cloud.menu.detail');
  await shows('cloud.preview.too-large');
  await press('assets.rename.title');
  await retype('cloud.rename.file-name', 'New{Enter}');
  await screen.findByRole('heading', { name: 'New' });
  await press('cloud.detail.retrieve', 'cloud.menu.delete', 'cloud.delete.file-confirm');
  await screen.findByTestId('cloud-folder');
  // The file was listed at revision 1 and renamed once, so the removal must name revision 2; the
  // suggested file name already has the new one.
  expect([bridge.sent('cloud.pickTarget'), bridge.sent('cloud.remove')]).toEqual([
    [{ fileName: 'New.PDF' }],
    [{ id: SAMPLE_FILE.id, rev: 2 }],
  ]);
});

describe('an upload', () => {
  async function pickFrom(source: string) {
    // The sources can be disabled at first, so a click straight away could be lost.
    await waitFor(() =>
      expect(screen.getByTestId<HTMLButtonElement>(`cloud-source-${source}`).disabled).toBe(false),
    );
    await user.click(screen.getByTestId(`cloud-source-${source}`));
  }

  async function begin(answers: Answers, source = 'local') {
    start(answers);
    await press('cloud.action.import');
    await pickFrom(source);
  }

  it('is sent under the trimmed name, followed to its end, and ends in its folder', async () => {
    await begin({ 'cloud.task': () => SAMPLE_UPLOADING });
    // The blanks around the name must be trimmed, and the second Enter must not start a second
    // upload.
    await retype('cloud.upload.name', ' 资料 {Enter}{Enter}');
    await shows('tasks.step.done.encrypting');
    expect(bridge.sent('cloud.startUpload')).toEqual([{ token: 'source', parentId: null, name: '资料.zip' }]);
    // The way back is closed while the task is still uploading.
    expect((await button('cloud.import.back-page')).disabled).toBe(true);
    bridge.answer({ 'cloud.task': () => ({ state: 'done' }) });
    await press('cloud.back');
    // The import began on the home page but ends in the folder it went to.
    await screen.findByTestId('cloud-folder');
  });

  it('stops a file that is larger than the room or the limit', async () => {
    await begin(quota({ availableBytes: 47e6 }));
    await shows('cloud.upload.quota');
    // Enter must not get past the quota error; the empty list of local uploads at the end proves
    // it.
    await user.type(await field('cloud.upload.name'), '{Enter}');
    await press('assets.import.repick');
    await pickFrom('assets');
    // This one exceeds the fixed limit of 2 GB, a different refusal from the lack of room. The
    // next choice fits and is the only one sent.
    await user.click(await screen.findByText('毕业典礼'));
    await shows('cloud.upload.too-large', { limit: '2 GB' });
    await user.click(screen.getByText('体检报告'));
    await press('cloud.action.import');
    expect([bridge.sent('cloud.startUpload'), bridge.sent('cloud.startUploadFromAsset')]).toEqual([
      [],
      [{ assetId: 'a-1', parentId: null, name: '体检报告.pdf' }],
    ]);
  });

  it('leads to the task center when an unfinished one holds the name', async () => {
    await begin({ 'cloud.startUpload': () => ({ error: 'upload-unfinished' }) });
    await field('cloud.upload.name');
    await press('cloud.action.import');
    await shows('cloud.upload.unfinished');
    await press('conv.status.open-tasks');
    // `toMatchObject` checks the module asked for and ignores other fields of the request.
    await waitFor(() => expect(bridge.sent('nav.request')).toMatchObject([{ moduleId: 'tasks' }]));
  });

  it('can be begun anew once the service is back', async () => {
    await begin({ 'cloud.task': () => ({ state: 'failed', reason: 'offline' }) });
    await field('cloud.upload.name');
    await press('cloud.action.import');
    // The service is still away at the first refresh, so the page has to stay usable and allow a
    // second one.
    bridge.answer({ 'cloud.status': () => ({ kind: 'offline' }) });
    await press('assets.import.repick', 'cloud.action.refresh');
    bridge.answer(SAMPLE_CLOUD);
    await press('cloud.action.refresh');
    // Once the sources are back, the focus must land on the first choice rather than be lost with
    // the refresh button.
    await waitFor(() => expect(document.activeElement).toBe(screen.getByTestId('cloud-source-local')));
    expect(screen.queryByText(lookup('cloud.state.offline'))).toBeNull();
  });

  it('offers only the check for an unknown end; choosing again ends the job and reads the room anew', async () => {
    await begin({
      'cloud.task': () => ({ state: 'missing' }),
      'cloud.checkUpload': () => ({ state: 'failed', reason: 'name-taken' }),
    });
    await field('cloud.upload.name');
    await press('cloud.action.import');
    await shows('cloud.upload.unknown-desc');
    // While the outcome is unknown, choosing another file isn't offered. It becomes possible once
    // the check has settled on a failure.
    expect(screen.queryByText(lookup('assets.import.repick'))).toBeNull();
    await press('cloud.check-result');
    await shows('cloud.upload.name-taken');
    await press('assets.import.repick');
    // The order matters: the old job is ended first, and then the room is read anew for the next
    // choice.
    await waitFor(() => expect(bridge.requests.slice(-2)).toEqual(['tasks.control', 'cloud.status']));
    expect(bridge.sent('tasks.control')).toEqual([{ id: 'job', action: 'end' }]);
  });
});

describe('a copy', () => {
  it('to the drive says what stands in its way, and ends a failed job when the place is chosen again', async () => {
    // The annotation keeps `state` and `reason` as exact values; without it they would widen to
    // plain strings.
    const closed: CloudTargetPick = { state: 'failed', reason: 'space-not-open' };
    start({ ...listing(SAMPLE_FILE), 'cloud.pickTarget': () => closed });
    await choose('cloud.detail.retrieve');
    await shows('cloud.retrieve.space-not-open');
    // The place can now be chosen, but the copy itself fails because the file is gone, which is
    // told as a change.
    bridge.answer({ ...SAMPLE_CLOUD, 'cloud.task': () => ({ state: 'failed', reason: 'not-found' }) });
    await press('cloud.retrieve.repick', 'cloud.retrieve.confirm');
    await shows('cloud.retrieve.changed');
    await press('cloud.retrieve.repick');
    // Waiting for the confirm button lets the second choice of a place finish before the requests
    // are compared.
    await button('cloud.retrieve.confirm');
    expect(bridge.sent('cloud.startRetrieve')).toEqual([{ id: SAMPLE_FILE.id, token: 'target' }]);
    expect(bridge.sent('tasks.control')).toEqual([{ id: 'job', action: 'end' }]);
  });

  it('to the vault checks its name before any download, and keeps the choices over a refusal', async () => {
    start({ ...listing(SAMPLE_FILE), 'cloud.startSaveToAssets': () => ({ error: 'name-taken' }) });
    await choose('cloud.menu.save-assets');
    // The slash is refused on the page itself: no request with 'a/b' is among those compared at
    // the end.
    await retype('cloud.save.name', 'a/b{Enter}');
    await shows('assets.name.invalid-chars');
    await retype('cloud.save.name', '合同{Enter}');
    await shows('cloud.save.name-taken');
    await user.click(screen.getByRole('combobox'));
    await user.click(await screen.findByText('重要资料'));
    // The refusal was about the name in the former folder, so choosing another folder must clear
    // it.
    expect(screen.queryByText(lookup('cloud.save.name-taken'))).toBeNull();

    bridge.answer({ 'cloud.startSaveToAssets': () => ({ error: 'disk-space' }) });
    await press('cloud.save.confirm');
    await shows('assets.storage.disk-space');
    bridge.answer(SAMPLE_CLOUD);
    // The recheck sends the save again with the folder and name as they were, without asking for
    // either anew.
    await press('assets.storage.recheck');
    await shows('cloud.save.done');
    // One request for each of the three tries: name taken at the root, no disk space in 'f-1', and
    // then success there.
    expect(bridge.sent('cloud.startSaveToAssets').map(({ folderId, name }) => [folderId, name])).toEqual([
      [null, '合同'],
      ['f-1', '合同'],
      ['f-1', '合同'],
    ]);
  });
});
