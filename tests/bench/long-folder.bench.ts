import { type OpenKit, openKit } from '../kit/open-kit';

/** Typed and taken back again; each matches a like share of few rows and of many. */
const QUERIES = ['合', '合同', '合', '', '报', '报销', '报', '', '1', ''];
const ROUNDS = 5;
const COSTS = ['ScriptDuration', 'RecalcStyleDuration', 'LayoutDuration'];

/** What a letter in a folder's search field costs the page's thread in script, style and layout. */
export default async function bench(): Promise<void> {
  // The page as it ships: the development libraries compare every list that a component is given.
  const mode = process.env.NODE_ENV;
  process.env.NODE_ENV = 'production';
  const kit = await openKit().finally(() => {
    process.env.NODE_ENV = mode;
  });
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
  const debug = await page.context().newCDPSession(page);
  await debug.send('Performance.enable', { timeDomain: 'threadTicks' });
  async function spentMs(): Promise<number> {
    const { metrics } = await debug.send('Performance.getMetrics');
    return metrics.reduce((sum, { name, value }) => sum + (COSTS.includes(name) ? value * 1000 : 0), 0);
  }

  const rounds: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const before = await spentMs();
    await page.getByRole('searchbox').evaluate(async (field, queries) => {
      const write = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!;
      for (const query of queries) {
        write.call(field, query);
        field.dispatchEvent(new InputEvent('input', { bubbles: true }));
        await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
      }
    }, QUERIES);
    rounds.push(((await spentMs()) - before) / QUERIES.length);
  }
  await kit.closePages();
  return Math.min(...rounds);
}
