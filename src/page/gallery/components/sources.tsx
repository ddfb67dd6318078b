/*
 * Shows the chooser for where a file comes from, once for each state of the space, and the list
 * for picking an asset. Choices and picks have no effect beyond a snackbar message that repeats
 * the value received. Opening a folder swaps the listing between two fixed ones, and a last sample
 * shows the list while it has no listing yet.
 */
import { useState } from 'react';
import type { SpaceStatus } from '#shared/space';
import {
  AssetPickerList,
  type PickerListing,
  SourceChooser,
  type SourceChooserTexts,
  useSnackbar,
} from '../../kit';
import type { Section } from '../section';
import { Show } from '../show';

/**
 * These are text keys, not words to show; the chooser gets them as they are.
 */
const TEXTS: SourceChooserTexts = {
  localTitle: 'assets.import.source.local',
  localDesc: 'assets.import.source.local.desc',
  spaceTitle: 'assets.import.source.space',
  spaceOpenDesc: 'assets.import.source.space.desc',
  spaceClosedDesc: 'assets.import.source.space.closed',
  note: 'assets.import.source.note',
};

/**
 * Each `kind` appears once, since it serves as React key, caption and part of the test id, as in
 * 'gallery-no-card'.
 */
const STATES: SpaceStatus[] = [
  { kind: 'open', drive: 'M:', capacity: null },
  { kind: 'not-open' },
  { kind: 'no-card' },
];

/**
 * The assets cover the awkward cases: a name too long for one line and a file without an
 * extension.
 */
const ROOT: PickerListing = {
  folderId: null,
  path: [],
  folders: [
    { id: 'contracts', name: '合同' },
    { id: 'photos', name: '照片' },
  ],
  assets: [
    { id: '1', name: '年度报告', extension: 'pdf', size: 2_480_000 },
    {
      id: '2',
      name: '一个名字特别长的资产，长到一行放不下的时候会在末尾显示省略号，而不是换行',
      extension: 'docx',
      size: 48_120,
    },
    { id: '3', name: '说明', extension: '', size: 512 },
  ],
};
/**
 * Its `folderId` and the single entry of `path` name the same folder that ROOT lists as
 * 'contracts'; the three ids have to stay equal.
 */
const CONTRACTS: PickerListing = {
  folderId: 'contracts',
  path: [{ id: 'contracts', name: '合同' }],
  folders: [],
  assets: [{ id: '4', name: '租赁合同', extension: 'docx', size: 91_000 }],
};

/**
 * The note is passed only while the space is open; the other states get undefined in its place.
 */
function SourceSection() {
  // Holds the whole listing and not just an id. 'contracts' leads to CONTRACTS, and any other id
  // leads back to ROOT.
  const [listing, setListing] = useState(ROOT);
  const { show } = useSnackbar();
  return (
    <>
      {STATES.map((space) => (
        <Show key={space.kind} name={space.kind} column>
          <SourceChooser
            space={space}
            texts={{ ...TEXTS, note: space.kind === 'open' ? TEXTS.note : undefined }}
            onChoose={(choice) => show({ message: choice })}
            testIdPrefix={`gallery-${space.kind}`}
          />
        </Show>
      ))}
      <Show name="asset picker" column>
        <AssetPickerList
          listing={listing}
          busy={false}
          onOpenFolder={(id) => setListing(id === 'contracts' ? CONTRACTS : ROOT)}
          onPick={(id) => show({ message: id })}
        />
      </Show>
      <Show name="while reading" column>
        <AssetPickerList
          listing={null}
          busy={false}
          onOpenFolder={() => undefined}
          onPick={() => undefined}
        />
      </Show>
    </>
  );
}

export const section: Section = { title: 'Sources and asset picker', Content: SourceSection };
