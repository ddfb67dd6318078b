/*
 * Draws every icon that the kit's icon module exports, once in a row of sizes with its name and
 * once at 20 px beside the others. The list comes from the module's exports, so a new icon shows
 * up without a change here.
 */
import type { ComponentType } from 'react';
import * as icons from '../../kit/icons';
import type { Section } from '../section';
import { Show } from '../show';

type Glyph = ComponentType<{ width?: number; height?: number }>;

/**
 * Takes the four named exports out, so `glyphs` keeps the rest, and each of those is rendered as
 * an icon. Any other export that isn't an icon component has to be taken out here too, because the
 * cast to Record<string, Glyph> below hides the difference from the type checker.
 */
const { StrokeIcon, FilledIcon, DuotoneIcon, FilledPathIcon, ...glyphs } = icons;
const SIZES = [14, 16, 20, 24, 40, 56];

function GlyphSection() {
  return (
    <>
      <Show name={SIZES.map((size) => `${size} px`).join(', ')}>
        {Object.entries(glyphs as Record<string, Glyph>).map(([name, Icon]) => (
          <div key={name} className="gallery-picture" style={{ width: 210 }}>
            {SIZES.map((size) => (
              <Icon key={size} width={size} height={size} />
            ))}
            <span>{name}</span>
          </div>
        ))}
      </Show>
      <Show name="all at 20 px, to compare their weight">
        {Object.entries(glyphs as Record<string, Glyph>).map(([name, Icon]) => (
          <Icon key={name} width={20} height={20} />
        ))}
      </Show>
    </>
  );
}

export const section: Section = { title: 'Glyphs', Content: GlyphSection };
