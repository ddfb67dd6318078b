import { defaultRangeExtractor, measureElement, type Range, useVirtualizer } from '@tanstack/react-virtual';
import { useCallback, useLayoutEffect, useState } from 'react';
import { scrollerOf } from '../../lib/scroller';

export interface WindowedRowsOptions {
  count: number;
  /** In pixels; for rows that are measured, a guess. */
  rowHeight: number;
  gap?: number;
  /** For measured rows that can change places. Keep it the same function while the rows are the same. */
  keyOf?: (index: number) => string;
  /** The row that has the focus, or is about to: it is drawn wherever the view is. */
  keep?: number;
}

export interface WindowedRows {
  /** For the element around the rows, which is `position: relative` and has `height`. */
  listRef: (list: HTMLElement | null) => void;
  height: number;
  /** What to draw, in order, each `position: absolute` at its `top`. */
  rows: { index: number; top: number }[];
  /** As the `ref` of a row whose height varies; the row carries its index as `data-index`. */
  measure: (row: HTMLElement | null) => void;
}

const OVERSCAN = 4;

/** Which rows of a long list are near the view of whatever scrolls around it, and where each stands. */
export function useWindowedRows({
  count,
  rowHeight,
  gap = 0,
  keyOf,
  keep,
}: WindowedRowsOptions): WindowedRows {
  const [list, listRef] = useState<HTMLElement | null>(null);
  const [place, setPlace] = useState<{ scroller: HTMLElement; offset: number } | null>(null);

  const virtualizer = useVirtualizer({
    count,
    gap,
    overscan: OVERSCAN,
    getScrollElement: () => place?.scroller ?? null,
    scrollMargin: place?.offset ?? 0,
    // Until the scroller is found, a window's height of rows is drawn.
    initialRect: { width: window.innerWidth, height: window.innerHeight },
    // The list takes the scroller as it stands: it may be only one of the things in it.
    scrollToFn: (offset, { adjustments }, { scrollElement }) => {
      if (adjustments) scrollElement?.scrollTo({ top: offset + adjustments });
    },
    observeElementOffset: ({ scrollElement }, tell) => {
      if (scrollElement === null) return;
      const read = () => tell(scrollElement.scrollTop, false);
      read();
      scrollElement.addEventListener('scroll', read, { passive: true });
      return () => scrollElement.removeEventListener('scroll', read);
    },
    estimateSize: () => rowHeight,
    measureElement: (row, entry, instance) => measureElement(row, entry, instance) || rowHeight,
    ...(keyOf && { getItemKey: keyOf }),
    rangeExtractor: useCallback(
      (range: Range) => {
        const near = defaultRangeExtractor(range);
        if (keep === undefined || keep < 0 || keep >= range.count || near.includes(keep)) return near;
        return [...near, keep].sort((a, b) => a - b);
      },
      [keep],
    ),
  });

  // Whatever stands above the list can change its height, and that changes the size of something around the list.
  useLayoutEffect(() => {
    const scroller = list && scrollerOf(list);
    if (!list || !scroller) return;
    const locate = () => {
      const offset = Math.round(
        list.getBoundingClientRect().top - scroller.getBoundingClientRect().top + scroller.scrollTop,
      );
      setPlace((last) =>
        last?.scroller === scroller && last.offset === offset ? last : { scroller, offset },
      );
    };
    locate();
    const sizes = new ResizeObserver(locate);
    for (let around = list; around !== scroller; around = around.parentElement!) sizes.observe(around);
    return () => sizes.disconnect();
  }, [list]);

  const offset = place?.offset ?? 0;
  return {
    listRef,
    rows: virtualizer.getVirtualItems().map(({ index, start }) => ({ index, top: start - offset })),
    height: virtualizer.getTotalSize(),
    measure: virtualizer.measureElement,
  };
}
