/*
 * Shows the theme's colours, text sizes and shadows as they come from its CSS custom properties.
 * The names of the properties are put together from lists of roles, shades and steps, so no colour
 * value is written here. A sample line follows the shades of each role to show its main colour on
 * text.
 */
import type { Section } from '../section';
import { Show } from '../show';

/**
 * Each shade is joined with a role, so 'primary' and 'lighter' read --cvl-primary-lighter. Every
 * role listed below needs all of these shades.
 */
const SHADES = ['lighter', 'light', 'glyph', 'main', 'dark', 'darker'];

function ThemeSection() {
  return (
    <>
      {['primary', 'secondary', 'info', 'success', 'warning', 'error'].map((role) => (
        <Show key={role} name={role}>
          {SHADES.map((shade) => (
            <Swatch key={shade} name={shade} color={`var(--cvl-${role}-${shade})`} />
          ))}
          <span style={{ color: `var(--cvl-${role}-main)` }}>加密空间已打开 Corvel 128 GB</span>
        </Show>
      ))}
      <Show name="grey">
        {[50, 100, 200, 300, 400, 500, 600, 700, 800, 900].map((step) => (
          <Swatch key={step} name={String(step)} color={`var(--cvl-grey-${step})`} />
        ))}
      </Show>
      <Show name="text" column>
        <span style={{ fontSize: 'var(--cvl-text-size-title)', fontWeight: 600 }}>
          加密空间 Encrypted 2048
        </span>
        <span style={{ fontSize: 'var(--cvl-text-size-heading)', fontWeight: 600 }}>
          当前操作需要验证PIN, 验证后查看个人资产
        </span>
        <span>连接当前账号的Corvel后继续。 Report 2026.pdf 1,234.5 MB</span>
        <span style={{ color: 'var(--cvl-text-secondary)' }}>请稍候，我们会确认当前Corvel和空间状态。</span>
      </Show>
      <Show name="shadows">
        {['card', 'raised', 'dropdown', 'dialog'].map((shadow) => (
          <div
            key={shadow}
            style={{
              width: 180,
              padding: 24,
              margin: 16,
              borderRadius: 'var(--cvl-radius-16)',
              background: 'var(--cvl-surface-paper)',
              boxShadow: `var(--cvl-shadow-${shadow})`,
            }}
          >
            {shadow}
          </div>
        ))}
      </Show>
    </>
  );
}

/**
 * A property that isn't defined causes no error: the background falls back to transparent, so a
 * wrong name shows up as an empty swatch beside its label.
 */
function Swatch({ name, color }: { name: string; color: string }) {
  return (
    <div className="gallery-swatch">
      <span style={{ background: color }} />
      {name}
    </div>
  );
}

export const section: Section = { title: 'Theme', Content: ThemeSection };
