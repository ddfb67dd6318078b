/*
 * Shows two drawers that share one work area beside a page, plus a dialog that can be opened while
 * a drawer stays open. The drawers share one state, so opening one closes the other, and each
 * button closes its own drawer on a second click. The dialog has a separate flag, and neither
 * state touches the other.
 */
import { useId, useState } from 'react';
import { Button, Dialog, DialogActions, DialogTitle, Drawer, OutlineInput } from '../../kit';
import type { Section } from '../section';
import { Show } from '../show';

function DrawerSection() {
  // Holds the name of the open drawer. With 'card' open, a click on the notices button sets
  // 'notices', which closes the first drawer and opens the second in one update; another click on
  // it sets null.
  const [open, setOpen] = useState<'card' | 'notices' | null>(null);
  // Kept apart from `open`, since a shared value would close the drawer as soon as the dialog is
  // asked for.
  const [asking, setAsking] = useState(false);
  const titleId = useId();
  return (
    <Show name="two drawers in one work area" column>
      <div className="gallery-work-area">
        <div className="gallery-work-area__page">
          <Button
            variant="outline"
            data-testid="open-card-drawer"
            onClick={() => setOpen(open === 'card' ? null : 'card')}
          >
            Corvel状态
          </Button>
          <Button variant="outline" onClick={() => setOpen(open === 'notices' ? null : 'notices')}>
            通知
          </Button>
          <Button variant="outline" data-testid="open-over-drawer" onClick={() => setAsking(true)}>
            对话框
          </Button>
          <OutlineInput className="gallery-field" label="页面内容" />
        </div>
        <Drawer
          open={open === 'card'}
          title="Corvel状态"
          closeLabel="关闭"
          onClose={() => setOpen(null)}
          data-testid="card-drawer"
        >
          <p>加密空间已打开，盘符 M:。</p>
          <Button variant="filled" fullWidth style={{ marginTop: 16 }}>
            打开加密空间
          </Button>
        </Drawer>
        <Drawer open={open === 'notices'} title="通知" closeLabel="关闭" onClose={() => setOpen(null)}>
          <p>没有新的通知。</p>
        </Drawer>
      </div>
      <Dialog open={asking} labelledBy={titleId} onEscape={() => setAsking(false)}>
        <DialogTitle id={titleId}>抽屉保持打开</DialogTitle>
        <DialogActions>
          <Button onClick={() => setAsking(false)}>关闭</Button>
        </DialogActions>
      </Dialog>
    </Show>
  );
}

export const section: Section = { title: 'Drawer', Content: DrawerSection };
