import type { ComponentProps } from 'react';
import { classNames } from '../lib/class-names';

/** What somebody wrote or named, without the room that the page puts between Chinese and Latin. */
export function Verbatim({ className, ...rest }: ComponentProps<'span'>) {
  return <span {...rest} className={classNames('cvl-verbatim', className)} />;
}
