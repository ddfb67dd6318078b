/*
 * Shows the kit's file icons and avatars at several sizes, followed by avatars without a picture
 * in each colour and in four sizes. The file icons are chosen through `fileIconKind`, so the
 * section also shows which icon an extension leads to.
 */
import { type AvatarColor, FileKindIcon, fileIconKind, PersonAvatar, PRESET_AVATARS } from '../../kit';
import type { Section } from '../section';
import { Show } from '../show';

const EXTENSIONS = ['', 'docx', 'xlsx', 'pptx', 'pdf', 'png', 'mp3', 'mp4', 'zip', 'ai', 'psd'];
/**
 * The folder has no extension, so it is added by hand before the kinds found from EXTENSIONS. The
 * kinds serve as React keys below, so each extension listed should lead to a kind of its own.
 */
const KINDS = ['folder' as const, ...EXTENSIONS.map(fileIconKind)];
const COLORS: AvatarColor[] = [
  'default',
  'black',
  'primary',
  'secondary',
  'info',
  'success',
  'warning',
  'error',
];

function PictureSection() {
  return (
    <>
      {[24, 36, 72].map((size) => (
        <Show key={size} name={`files, ${size} px`}>
          {KINDS.map((kind) => (
            <FileKindIcon key={kind} kind={kind} width={size} height={size} />
          ))}
        </Show>
      ))}
      {[48, 128].map((size) => (
        <Show key={size} name={`avatars, ${size} px`}>
          {PRESET_AVATARS.map((src) => (
            <PersonAvatar key={src} src={src} size={size} />
          ))}
        </Show>
      ))}
      <Show name="without a picture">
        {COLORS.map((color) => (
          <PersonAvatar key={color} color={color} alt={color} />
        ))}
        {[32, 64, 96, 128].map((size) => (
          <PersonAvatar key={size} size={size} />
        ))}
      </Show>
    </>
  );
}

export const section: Section = { title: 'File pictures, avatars', Content: PictureSection };
