/*
 * Shows the kit's tabs, breadcrumbs and popovers, with enough state to try them out. Two tab bars
 * share one value, so a press in either moves both. Each popover has a state of its own that holds
 * the pressed button: an element means open and placed at that button, null means closed. Choosing
 * an entry only closes the popover.
 */
import { useState } from 'react';
import { Breadcrumbs, Button, IconButton, Popover, PopoverMenuItem, type TabItem, Tabs } from '../../kit';
import {
  DetailsIcon,
  EditIcon,
  MoreVerticalIcon,
  MoveToFolderIcon,
  TrashIcon,
  VaultModuleIcon,
} from '../../kit/icons';
import type { Section } from '../section';
import { Show } from '../show';

/**
 * The counts range from 128 over 0 to none at all, so a tab with a zero can be compared with one
 * that has no count.
 */
const KINDS: TabItem[] = [
  { value: 'all', label: '全部', count: 128, filled: true },
  { value: 'contracts', label: '合同', count: 12, color: 'primary' },
  { value: 'photos', label: '照片', count: 100, color: 'success' },
  { value: 'requests', label: '收到的请求', count: 3, color: 'warning' },
  { value: 'drafts', label: '草稿', count: 0, color: 'error' },
  { value: 'other', label: '其他' },
];

function ChoiceSection() {
  // The start value has to be the value of one of the items above. The second bar reads it too, in
  // a box 260 pixels wide, where the six tabs have little room.
  const [tab, setTab] = useState('contracts');
  // Keeping the element itself gives the popover its anchor and its open state in one step. A
  // second press on the button finds it set and goes back to null.
  const [row, setRow] = useState<HTMLElement | null>(null);
  // Apart from `row`, so that opening or closing one popover leaves the other's state alone. The
  // chosen emoji is not kept.
  const [picker, setPicker] = useState<HTMLElement | null>(null);
  return (
    <>
      <Show name="tabs" column>
        <Tabs aria-label="资产分类" items={KINDS} value={tab} onChange={setTab} />
        <div style={{ width: 260 }}>
          <Tabs aria-label="资产分类，窄" items={KINDS} value={tab} onChange={setTab} />
        </div>
      </Show>
      <Show name="breadcrumbs" column>
        <Breadcrumbs
          aria-label="位置"
          items={[
            {
              key: 'root',
              label: (
                <>
                  <VaultModuleIcon size={18} />
                  个人资产
                </>
              ),
              // Gives the crumb a handler without leading anywhere; the last crumb, '2026年', has
              // none, so both sorts can be seen.
              onClick: () => undefined,
            },
            { key: 'a', label: '合同', onClick: () => undefined },
            { key: 'b', label: '2026年' },
          ]}
        />
      </Show>
      <Show name="menus">
        <div style={{ width: 220 }} />
        <IconButton
          label="更多操作"
          aria-haspopup="menu"
          aria-expanded={row !== null}
          data-testid="row-menu-button"
          onClick={(event) => setRow(row ? null : event.currentTarget)}
        >
          <MoreVerticalIcon width={20} height={20} />
        </IconButton>
        <Popover open={row !== null} anchorEl={row} onClose={() => setRow(null)} aria-label="更多操作">
          <PopoverMenuItem icon={<DetailsIcon />} onClick={() => setRow(null)}>
            查看详情
          </PopoverMenuItem>
          <PopoverMenuItem icon={<EditIcon />} onClick={() => setRow(null)}>
            重命名
          </PopoverMenuItem>
          <PopoverMenuItem icon={<MoveToFolderIcon />} disabled>
            移动到
          </PopoverMenuItem>
          <PopoverMenuItem icon={<TrashIcon />} tone="danger" onClick={() => setRow(null)}>
            删除
          </PopoverMenuItem>
        </Popover>
        <Button
          variant="outline"
          data-testid="picker-button"
          onClick={(event) => setPicker(picker ? null : event.currentTarget)}
        >
          选择表情
        </Button>
        <Popover
          open={picker !== null}
          anchorEl={picker}
          onClose={() => setPicker(null)}
          role="dialog"
          placement="bottom-start"
          aria-label="表情"
        >
          <div style={{ display: 'grid', gridTemplateColumns: 'repeat(5, 36px)', fontSize: 20 }}>
            {['😀', '😄', '👍', '🎉', '🔥', '⭐', '✅', '❌', '💡', '📎'].map((emoji) => (
              <button key={emoji} type="button" style={{ height: 36 }} onClick={() => setPicker(null)}>
                {emoji}
              </button>
            ))}
          </div>
        </Popover>
      </Show>
    </>
  );
}

export const section: Section = { title: 'Tabs, menus, breadcrumbs', Content: ChoiceSection };
