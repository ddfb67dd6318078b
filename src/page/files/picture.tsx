import { useCallback } from 'react';

export interface PictureProps {
  /** Drawn already, or an address. */
  of: ImageBitmap | string;
  /** No picture is at that address. */
  onError: () => void;
}

/** A picture without words, which its style fits into its place. */
export function Picture({ of, onError }: PictureProps) {
  const draw = useCallback(
    (canvas: HTMLCanvasElement | null) => {
      // As the picture itself, it outlives a graphics driver that starts anew.
      if (typeof of !== 'string') canvas?.getContext('2d', { willReadFrequently: true })?.drawImage(of, 0, 0);
    },
    [of],
  );
  if (typeof of === 'string') return <img src={of} alt="" draggable={false} onError={onError} />;
  return <canvas ref={draw} width={of.width} height={of.height} />;
}
