import type { ComponentType } from 'react';
import { ButtonSection } from './buttons';
import { CardStatusSection } from './card-status';
import { ChoiceSection } from './choices';
import { DialogSection } from './dialogs';
import { DrawerSection } from './drawers';
import { FieldSection } from './fields';
import { GlyphSection } from './glyphs';
import { MessageSection } from './messages';
import { NoticeSection } from './notices';
import { PictureSection } from './pictures';
import { PinSection } from './pin';
import { SignInSection } from './sign-in';
import { SourceSection } from './sources';
import { StatusCardSection } from './status-cards';
import { ThemeSection } from './theme';

/** What the page shows, in this order. A new section is a component in this folder and a line here. */
export const SECTIONS: readonly { id: string; title: string; Content: ComponentType }[] = [
  { id: 'theme', title: 'Theme', Content: ThemeSection },
  { id: 'glyphs', title: 'Glyphs', Content: GlyphSection },
  { id: 'pictures', title: 'File pictures, avatars', Content: PictureSection },
  { id: 'buttons', title: 'Buttons, badge, spinner', Content: ButtonSection },
  { id: 'fields', title: 'Fields', Content: FieldSection },
  { id: 'choices', title: 'Tabs, menus, breadcrumbs', Content: ChoiceSection },
  { id: 'messages', title: 'Alerts and messages', Content: MessageSection },
  { id: 'dialogs', title: 'Dialogs', Content: DialogSection },
  { id: 'pin', title: 'Card PIN', Content: PinSection },
  { id: 'sources', title: 'Sources and asset picker', Content: SourceSection },
  { id: 'drawers', title: 'Drawer', Content: DrawerSection },
  { id: 'status-cards', title: 'Status card', Content: StatusCardSection },
  { id: 'card-status', title: 'Card in the title bar', Content: CardStatusSection },
  { id: 'notices', title: 'Notices', Content: NoticeSection },
  { id: 'sign-in', title: 'Sign-in screens', Content: SignInSection },
];
