/*
 * Builds the vault's scenes by walking the real page to the wanted place over sample answers. A
 * scene is a list of steps and a few answers that replace the sample's, mostly to force a failure
 * or to hold a request open. The step lists are built on one another, from the folder to a file's
 * page to its actions, so changing an early one moves every scene that goes through it.
 */
import { lookup } from '@corvel/i18n';
import { MIB } from '#shared/storage-sizes';
import type { VaultStatus } from '#shared/vault';
import type { Answers } from '../../runtime/bridge-stand-in';
import { LOCKED, samplePdf } from '../sample-pdf';
import { ENDLESS_WORDS, manyFiles, SAMPLE_SOURCE, sampleVault } from '../sample-vault';
import type { Scene, Section } from '../section';
import { never, pause, type Step, walk } from '../walk';

/** 16,384 pixels wide and high. */
const HUGE_PICTURE = 'UklGRhoAAABXRUJQVlA4TA0AAAAv////DyhAAQrQ/wIAAA==';

/** Clicks a row of the folder, or double-clicks it. In a low window it is drawn only once the view comes near it. */
const onRow =
  (fileName: string, type: 'click' | 'dblclick'): Step =>
  async () => {
    // Looks anew at each call, since rows come and go with scrolling.
    const find = () => document.querySelector(`[data-testid="vault-folder-page"] [title="${fileName}"]`);
    // Scrolls 100 pixels at a time and waits 20 ms for the rows to be drawn. The loop ends only
    // when the row turns up, so the name has to exist in the sample; otherwise the scene never
    // stands.
    while (!find()) {
      // Before the folder's cards are drawn there is nothing to scroll, and the round only waits.
      document.querySelector('.cvl-app-shell__content:has(.cvl-asset-card[data-kind])')?.scrollBy(0, 100);
      await pause(20);
    }
    // The event has to bubble, because React listens at the root of its tree and not on the row.
    find()?.dispatchEvent(new MouseEvent(type, { bubbles: true }));
  };

const scene = (steps: readonly Step[], answers: Answers = {}): Scene => ({
  module: 'vault',
  // A function, so each opening of a scene calls `sampleVault` again instead of sharing one result
  // made at loading.
  answers: () => ({ ...sampleVault(), ...answers }),
  prepare: () => walk(steps),
});

/**
 * Needs no steps: the status alone decides what the vault's first page shows.
 */
const blocked = (status: VaultStatus) => scene([], { 'vault.status': () => status });

const FOLDER: Step[] = ['assets.home.view-all'];
/**
 * The walk compares text keys with a button's text, so a button known by its `aria-label` needs a
 * selector. The label is looked up once, when the module loads.
 */
const TABLE: Step[] = [...FOLDER, `[aria-label="${lookup('assets.view.list')}"]`];
const detail = (fileName: string) => [...FOLDER, onRow(fileName, 'dblclick')];
const LEASE = detail('房屋租赁合同.pdf');
/**
 * The walk waits until a match is enabled and presses the last one in the document, so an
 * incomplete form holds it back.
 */
const SUBMIT = '[type="submit"]';
/**
 * Two presses: open the import, then choose the local source. `import-source` cuts the list after
 * the first to show the choice itself.
 */
const IMPORT: Step[] = ['[data-testid="vault-import-open"]', '[data-testid="import-source-local"]'];
/**
 * Stops at the filled form. `replacing` adds SUBMIT and an answer that never comes.
 */
const REPLACE: Step[] = [
  ...LEASE,
  '[data-testid="vault-detail-replace"]',
  '[data-testid="replace-source-local"]',
];
const EXPORT: Step[] = [...LEASE, '[data-testid="vault-detail-export"]'];
const WORK: Step[] = [...LEASE, '[data-testid="vault-detail-work"]'];

/**
 * The scenes with many rows replace `answers` as a whole, because the files are an argument of
 * `sampleVault` and not an answer of their own. They are made only when the scene opens, so the
 * 10,000 cost nothing before that.
 */
export const section: Section = {
  title: 'Vault',
  scenes: {
    'no-card': blocked({ kind: 'card', card: { kind: 'no-card' } }),
    'pin-required': blocked({ kind: 'pin-required' }),
    'read-failed': blocked({ kind: 'read-failed' }),
    empty: blocked({ kind: 'ready', empty: true }),
    home: scene([]),
    'disk-low': scene([], {
      'vault.storage': () => ({
        state: 'ready',
        assetBytes: null,
        hostFreeBytes: 400 * MIB,
        hostLabel: 'install',
      }),
    }),
    'sample-browser': {
      module: 'vault',
      prepare() {
        // Has to happen before the first drawing, hence in `prepare`. The spread keeps the other
        // development settings and changes only `vaultPreview`.
        globalThis.cvlClientDev = { ...cvlClientDev, vaultPreview: 'list' };
      },
    },
    cards: scene(FOLDER),
    table: scene(TABLE),
    'quick-view': scene([...FOLDER, onRow('全家福2026.jpg', 'click')]),
    'empty-folder': scene([...FOLDER, onRow('Foods', 'dblclick')]),
    'new-folder': scene([...FOLDER, 'assets.action.new-folder']),
    '100-rows': { ...scene(FOLDER), answers: () => sampleVault(manyFiles(100)) },
    '10000-rows': { ...scene(FOLDER), answers: () => sampleVault(manyFiles(10_000)) },
    pdf: scene(LEASE),
    'pdf-with-password': scene(LEASE, {
      'vault.preview': () => ({
        ...{ ok: true, kind: 'pdf', mime: 'application/pdf' },
        bytes: samplePdf([''], undefined, LOCKED),
      }),
    }),
    picture: scene(detail('全家福2026.jpg')),
    'picture-too-complex': scene(detail('全家福2026.jpg'), {
      'vault.preview': () => ({
        ...{ ok: true, kind: 'image', mime: 'image/webp' },
        bytes: Uint8Array.from(atob(HUGE_PICTURE), (byte) => byte.charCodeAt(0)),
      }),
    }),
    text: scene(detail('会议纪要.txt')),
    'endless-words': scene(detail('会议纪要.txt'), {
      'vault.preview': () => ({
        ...{ ok: true, kind: 'text', mime: 'text/plain' },
        bytes: new TextEncoder().encode(ENDLESS_WORDS.join('\n')),
      }),
    }),
    'no-preview': scene(detail('报税工具安装程序.exe')),
    unreadable: scene(LEASE, { 'vault.preview': () => ({ ok: false, reason: 'unreadable' }) }),
    delete: scene([...LEASE, '[data-testid="vault-detail-delete"]']),
    'open-with-app': scene([...LEASE, '[data-testid="vault-detail-open"]']),
    'import-source': scene(IMPORT.slice(0, 1)),
    'import-form': scene(IMPORT),
    'import-no-room': scene(IMPORT, {
      'vault.checkImportSpace': () => ({ state: 'insufficient', hostFreeBytes: 0 }),
    }),
    'import-conflict': scene([...IMPORT, SUBMIT], {
      'vault.importPicked': () => ({ state: 'failed', reason: 'name-conflict' }),
    }),
    importing: scene([...IMPORT, SUBMIT], { 'vault.importPicked': never }),
    'import-unknown': scene([...IMPORT, SUBMIT], {
      'vault.importPicked': () => ({ state: 'unknown', opId: 'imp-1' }),
    }),
    replace: scene(REPLACE),
    replacing: scene([...REPLACE, SUBMIT], { 'vault.replacePicked': never }),
    'replace-mismatch': scene(REPLACE, {
      'vault.pickSource': () => ({ ...SAMPLE_SOURCE, extension: 'docx' }),
    }),
    export: scene(EXPORT),
    exported: scene([...EXPORT, SUBMIT]),
    'work-copy-conflict': scene([...WORK, SUBMIT], {
      'vault.createWorkCopy': () => ({ state: 'failed', reason: 'target-exists' }),
    }),
  },
};
