/*
 * Shows the kit's dialogs and a popover menu, each opened from a button, as one gallery section. A
 * click sets `which` to name the dialog to show, and each Dialog compares that value with its own
 * name to decide whether it is open. The popover has a state of its own, and its delete item hands
 * over from the menu to the delete dialog. Every button inside a dialog, and Escape, ends in the
 * same `close`, so nothing is moved or deleted here.
 */
import { useId, useState } from 'react';
import {
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  IconButton,
  OutlineInput,
  Popover,
  PopoverMenuItem,
  SelectField,
} from '../../kit';
import { MoreVerticalIcon, MoveToFolderIcon, TrashIcon } from '../../kit/icons';
import type { Section } from '../section';
import { Show } from '../show';

/**
 * One value names the open dialog, so two of them can't be open together; null means that none is.
 * A new dialog needs its own name here, a button that sets it and a Dialog that compares with it.
 */
type Which = 'move' | 'delete' | 'text' | null;

/**
 * The long text is 60 equal paragraphs, enough to need more height than a usual window has, so the
 * dialog's behaviour with too much content can be seen. The move dialog shows form fields inside a
 * dialog, and the delete dialog shows stretched actions with an error tone.
 */
function DialogSection() {
  const [which, setWhich] = useState<Which>(null);
  // Holds the button that was clicked, which is both the popover's anchor and its open flag: an
  // element means open, null means closed.
  const [menu, setMenu] = useState<HTMLElement | null>(null);
  // Lives in the section and not in the dialog, so a folder picked before closing is still
  // selected when the dialog opens again.
  const [folder, setFolder] = useState('a');
  // The three dialogs share this title id, which fits with `which` letting only one be open at a
  // time.
  const titleId = useId();
  // Ties the subtitle of the move dialog to its `describedBy`; the other two pass no description.
  const textId = useId();
  const close = () => setWhich(null);
  return (
    <Show name="dialogs">
      <Button variant="outline" data-testid="open-move" onClick={() => setWhich('move')}>
        移动到文件夹
      </Button>
      <Button variant="outline" data-testid="open-text" onClick={() => setWhich('text')}>
        长文本
      </Button>
      <IconButton
        label="资产操作"
        data-testid="asset-menu-button"
        onClick={(event) => setMenu(event.currentTarget)}
      >
        <MoreVerticalIcon width={20} height={20} />
      </IconButton>
      <Popover open={menu !== null} anchorEl={menu} onClose={() => setMenu(null)} aria-label="资产操作">
        <PopoverMenuItem
          icon={<TrashIcon />}
          tone="danger"
          data-testid="menu-delete"
          onClick={() => {
            // Opening the dialog doesn't close the menu, because the two states are independent.
            // Without this line the popover would stay open along with the dialog.
            setMenu(null);
            setWhich('delete');
          }}
        >
          删除
        </PopoverMenuItem>
      </Popover>

      <Dialog
        open={which === 'move'}
        labelledBy={titleId}
        describedBy={textId}
        onEscape={close}
        data-testid="move-dialog"
      >
        <DialogTitle
          id={titleId}
          subtitleId={textId}
          subtitle="资产会移到所选文件夹。"
          icon={<MoveToFolderIcon />}
        >
          移动到文件夹
        </DialogTitle>
        <DialogContent style={{ display: 'grid', gap: 24 }}>
          <SelectField
            label="目标文件夹"
            value={folder}
            onChange={setFolder}
            containerTestId="dialog-select"
            options={[
              { value: 'a', label: '合同' },
              { value: 'b', label: '照片' },
              { value: 'c', label: '发票' },
            ]}
          />
          <OutlineInput label="备注" />
        </DialogContent>
        <DialogActions>
          <Button color="black" onClick={close}>
            取消
          </Button>
          <Button variant="filled" onClick={close}>
            移动
          </Button>
        </DialogActions>
      </Dialog>

      <Dialog open={which === 'delete'} labelledBy={titleId} onEscape={close} data-testid="delete-dialog">
        <DialogTitle
          id={titleId}
          icon={<TrashIcon />}
          iconTone="error"
          subtitle="删除后不能恢复，已导出的副本不受影响。"
        >
          删除「年度报告.pdf」？
        </DialogTitle>
        <DialogActions layout="stretch">
          <Button variant="outline" color="black" onClick={close}>
            取消
          </Button>
          <Button variant="filled" color="error" onClick={close}>
            删除
          </Button>
        </DialogActions>
      </Dialog>

      <Dialog open={which === 'text'} labelledBy={titleId} onEscape={close}>
        <DialogTitle id={titleId}>使用说明</DialogTitle>
        <DialogContent>
          {Array.from({ length: 60 }, (_, line) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the lines never change
            <p key={line}>请保持Corvel连接，等待当前操作完成。完成后可以在文件资源管理器中使用。</p>
          ))}
        </DialogContent>
        <DialogActions>
          <Button variant="filled" onClick={close}>
            知道了
          </Button>
        </DialogActions>
      </Dialog>
    </Show>
  );
}

/**
 * main.tsx picks up this export by its name `section`; a module without it gets no place in the
 * gallery.
 */
export const section: Section = { title: 'Dialogs', Content: DialogSection };
