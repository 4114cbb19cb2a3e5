import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { openAppStage } from '#test/support/pages/app-stage.ts';
import { longestFrameMs } from './support/longest-frame.ts';
import { type Bench, medianOf } from './support/measure.ts';

/** Ten nodes with six expressions, typical of a page of records. Writing `name` changes two of them. */
const record = (n: number): ComponentNode => ({
  type: 'Card',
  title: `Record ${n} of {{ state.total }}`,
  children: [
    { type: 'Text', content: '{{ state.name }} has {{ state.total - 1 }} more' },
    { type: 'Stat', label: 'Letters', value: '{{ state.name.length }}' },
    {
      type: 'Row',
      fit: 'content',
      children: [
        { type: 'Button', label: 'Open', disabled: `state.total < ${n}` },
        { type: 'Button', label: 'Remove', variant: 'secondary' },
      ],
    },
    { type: 'Text', content: 'The last one', showIf: `state.total == ${n}` },
    { type: 'Checkbox', label: 'Done', bindTo: `done.${n}` },
    { type: 'Select', label: 'Kind', options: ['A', 'B'], bindTo: `kinds.${n}` },
    { type: 'Icon', name: 'star' },
  ],
});

const field = { type: 'TextInput', label: 'Name', bindTo: 'name' };

const bench: Bench = async () => {
  const stage = await openAppStage();
  try {
    const { page } = stage;
    await page.setViewportSize({ width: 1400, height: 900 });
    const records = Array.from({ length: 50 }, (_, n) => record(n));
    await stage.showNodes([field, { type: 'Grid', columns: 4, children: records }], { name: '', total: 50 });
    await page.getByText('Record 49').waitFor();

    let writes = 0;
    const redraw = await medianOf(() => stage.timeWrite('name', `Ann ${writes++}`), { rounds: 100, warmUp: 50 });

    const longestFrame = await medianOf(
      () =>
        longestFrameMs(page, () =>
          page.getByLabel('Name', { exact: true }).pressSequentially('hello world', { delay: 20 }),
        ),
      { rounds: 7, warmUp: 2 },
    );
    return [
      { name: 're-render 500 nodes with 300 expressions', measured: redraw, limit: 16, unit: 'ms' },
      { name: 'longest frame while typing there', measured: longestFrame, limit: 50, unit: 'ms' },
    ];
  } finally {
    await stage.close();
  }
};

export default bench;
