/*
 * Shows two drawers that share one work area with a small page of buttons and a field. A single
 * state names the open drawer; each button toggles its own, and a drawer's onClose sets the state
 * back to null.
 */
import { useState } from 'react';
import { Button, Drawer, OutlineInput } from '..';
import { Show } from './show';

export function DrawerSection() {
  // One value instead of two flags, so both drawers can't be open at once: pressing the second
  // button while 'card' is open goes straight to 'notices'.
  const [open, setOpen] = useState<'card' | 'notices' | null>(null);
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
    </Show>
  );
}
