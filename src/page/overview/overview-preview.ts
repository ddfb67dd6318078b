/*
 * Builds a fixed page model out of literals and looked-up texts, in the shape that the live
 * builder gives, without reading any status. Actions are made without a handler, so pressing their
 * buttons has no effect. The live builder doesn't run here, so what it would work out, such as the
 * primary marks, is written out by hand and has to be kept consistent by hand.
 */
import { lookup } from '@corvel/i18n';
import { type AttentionItem, actionOf, moduleStatusLine, type OverviewModel } from './overview-model';

/** A page with something in every place, for those who work on its look. No button does anything. */
export function overviewPreviewView(): OverviewModel {
  // `as const` keeps the keys as literals and each row as a tuple that `map` can take apart by
  // position.
  const counters = [
    [
      'requests',
      2,
      'overview.attention.requests',
      'overview.attention.unit.requests',
      'overview.attention.go-requests',
    ],
    [
      'unread',
      14,
      'overview.attention.unread',
      'overview.attention.unit.unread',
      'overview.attention.go-conv',
    ],
    [
      'problems',
      1,
      'overview.attention.problems',
      'overview.attention.unit.problems',
      'overview.attention.go-problems',
    ],
  ] as const;
  // The return type widens the rows to `AttentionItem`; without it, the list would take no
  // `marked` entry below.
  const attention = counters.map(
    ([key, value, label, unit, go]): AttentionItem => ({
      key,
      value,
      label: lookup(label),
      unit: lookup(unit),
      action: actionOf(go),
    }),
  );
  // Neither unit nor action: this row shows how a number looks without a button.
  attention.push({ key: 'marked', label: lookup('overview.attention.marked'), value: 3 });
  const [messaging, vault, cloud] = [
    lookup('nav.v12.messaging'),
    lookup('nav.v12.vault'),
    lookup('nav.v12.cloud'),
  ];

  // Four continue items are one more than the list shows at first, so the button for more appears
  // too. The percentages match their texts: 10 of 40 GB is 25, and 1.2 of 5 GB is 24.
  return {
    preview: true,
    quick: [
      { ...actionOf('conv.start'), primary: true },
      actionOf('space.action.open'),
      actionOf('assets.import.title'),
    ],
    status: {
      tone: 'success',
      title: lookup('settings.hw.ready'),
      desc: lookup('space.state.not-open.title'),
      busy: false,
    },
    attention: { kind: 'ready', data: attention },
    continue: {
      kind: 'ready',
      data: [
        {
          id: 'send',
          type: messaging,
          object: 'Lin Yue',
          stage: lookup('conv.status.unknown'),
          tone: 'warning',
          time: '09:42',
          action: { ...actionOf('overview.continue.check'), primary: true },
        },
        {
          id: 'import',
          type: vault,
          object: 'Lease 2026.pdf',
          stage: lookup('tasks.status.paused'),
          time: '09:15',
          action: actionOf('overview.continue.resume'),
        },
        {
          id: 'upload',
          type: cloud,
          object: 'Drawings.zip',
          stage: lookup('tasks.stage.uploading'),
          time: '08:58',
          action: actionOf('overview.continue.progress'),
        },
        {
          id: 'retrieve',
          type: cloud,
          object: 'Budget.xlsx',
          stage: lookup('tasks.status.needs-action'),
          tone: 'warning',
          time: '08:30',
          action: actionOf('overview.continue.failed'),
        },
      ],
    },
    modules: (['messaging', 'workspace', 'vault', 'cloud'] as const).map((id) =>
      moduleStatusLine(id, 'enter'),
    ),
    summary: {
      space: {
        kind: 'known',
        text: lookup('space.capacity.summary', { used: '10 GB', total: '40 GB' }),
        percent: 25,
        alert: null,
      },
      assets: { count: 128, storage: null },
      cloud: {
        kind: 'known',
        text: lookup('cloud.quota.used', { used: '1.2 GB', total: '5 GB' }),
        percent: 24,
        full: false,
      },
    },
  };
}
