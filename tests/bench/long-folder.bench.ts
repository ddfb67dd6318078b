import { type OpenKit, openKit } from '../kit/open-kit';

/** Typed and taken back again; each matches a like share of few rows and of many. */
const QUERIES = ['合', '合同', '合', '', '报', '报销', '报', '', '1', ''];
const ROUNDS = 8;

/** What a letter in a folder's search field costs, until the page is laid out again. */
export default async function bench(): Promise<void> {
  const kit = await openKit();
  try {
    for (const [name, view] of [
      ['cards', '卡片视图'],
      ['table', '列表视图'],
    ] as const) {
      const few = await letterMs(kit, '100-rows', view);
      const many = await letterMs(kit, '10000-rows', view);
      console.log(
        `a letter in the search field, ${name}, 10,000 rows against 100: ${(many / few).toFixed(2)} (at most 2; ${many.toFixed(1)} and ${few.toFixed(1)} ms)`,
      );
    }
  } finally {
    await kit.stop();
  }
}

async function letterMs(kit: OpenKit, scene: string, view: string): Promise<number> {
  const { page } = await kit.scene('vault', scene);
  await page.getByLabel(view).click();
  await page.locator('[data-kind="file"]').first().waitFor();
  const rounds = await page.getByRole('searchbox').evaluate(
    async (field, [queries, count]) => {
      const write = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!;
      const times: number[] = [];
      for (let round = 0; round < count; round++) {
        let total = 0;
        for (const query of queries) {
          await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
          const start = performance.now();
          write.call(field, query);
          field.dispatchEvent(new InputEvent('input', { bubbles: true }));
          await Promise.resolve();
          document.body.getBoundingClientRect();
          total += performance.now() - start;
        }
        times.push(total / queries.length);
      }
      return times;
    },
    [QUERIES, ROUNDS] as const,
  );
  await kit.closePages();
  return Math.min(...rounds);
}
