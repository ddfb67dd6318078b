import type { ReactNode } from 'react';

/** A row of examples with a caption. `column` gives each the whole width. */
export function Show({
  name,
  column = false,
  children,
}: {
  name: string;
  column?: boolean;
  children: ReactNode;
}) {
  return (
    <figure className="gallery-show">
      <figcaption>{name}</figcaption>
      <div className="gallery-show__row" data-column={column}>
        {children}
      </div>
    </figure>
  );
}
