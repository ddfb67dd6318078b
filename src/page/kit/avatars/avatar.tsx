import { type ComponentProps, type ReactNode, useState } from 'react';
import { classNames } from '../../lib/class-names';
import { PersonIcon } from '../icons';
import './avatar.css';

export type AvatarColor =
  | 'default'
  | 'black'
  | 'primary'
  | 'secondary'
  | 'info'
  | 'success'
  | 'warning'
  | 'error';

export interface AvatarProps extends Omit<ComponentProps<'div'>, 'color'> {
  src?: string | null;
  /** The person's name, where no text beside the picture gives it. */
  alt?: string;
  /** Shown while there is no picture, or none that loads. */
  children?: ReactNode;
  /** Of the fallback; a picture brings its own ground. */
  color?: AvatarColor;
  /** Width and height in px; 40 without it. */
  size?: number;
}

export function Avatar({
  src,
  alt,
  children,
  color = 'default',
  size,
  className,
  style,
  ...rest
}: AvatarProps) {
  const [picture, setPicture] = useState({ src, failed: false });
  if (picture.src !== src) setPicture({ src, failed: false });
  const frame = {
    className: classNames('cvl-avatar', className),
    style: size ? { ...style, width: size, height: size } : style,
  };
  if (src && !picture.failed) {
    return (
      <div {...frame} {...rest}>
        <img
          className="cvl-avatar__img"
          src={src}
          alt={alt ?? ''}
          draggable={false}
          onError={() => setPicture({ src, failed: true })}
        />
      </div>
    );
  }
  const name = alt ? { role: 'img', 'aria-label': alt } : { 'aria-hidden': true };
  return (
    <div {...frame} {...name} data-color={color} {...rest}>
      {children}
    </div>
  );
}

export const PersonAvatar = (props: AvatarProps) => (
  <Avatar {...props}>
    <PersonIcon className="cvl-avatar__figure" />
  </Avatar>
);
