/*
 * Describes a whole app as data: two collections with sample rows, the initial session state, one
 * operation and three pages. Controls write to the session state through `bindTo`, and the `{{ }}`
 * templates read it back along with the collections. An invoice starts as `state.draft`, is
 * written by the operation `issueInvoice`, and then appears in the list, which shows the invoices
 * whose status equals `state.show`. The helpers below build the labels, buttons and sums that the
 * pages repeat; they return plain objects and strings, with the templates left as text for the
 * host to evaluate.
 */
import { template, text } from './in-languages.ts';

/**
 * Labels the select of the draft page. That select offers the names from `collection.customers`
 * and stores the chosen one in `draft.customer`, from where it goes into the invoice. The name is
 * therefore the only link between the two collections: a customer's card finds its invoices by
 * comparing `customer` with `this.name`. Whoever changes a customer's name has to change it in the
 * invoices as well, or the card no longer counts them.
 */
const customer = text('Customer', '客户', '顧客');
/**
 * Heads the draft page and labels the buttons that lead there. The button on a customer's card
 * sets `draft.customer` before it navigates, so the form opens with that customer chosen. The
 * operation behind the form numbers an invoice one above the highest: 104 after the sample rows,
 * 101 if there are none. An empty due date becomes the date of issue. Afterwards the form clears
 * only the service, so customer, hours and rate stay for the next invoice, and it sets `show` to
 * `open` so that the list includes the new one.
 */
const newInvoice = text('New invoice', '新建发票', '新しい請求書');
/**
 * The visible name of the status that is stored as `'open'`. The stored value is the same in all
 * languages, and filters, the chips and `showIf` compare with it, so a translation can change
 * freely while the value cannot. It labels the total on the first page, a chip of the radio group
 * and the sum on each customer's card. The session starts with `show` at `'open'`, so this chip is
 * the one selected at first.
 */
const open = text('Open', '未付', '未払い');
/**
 * The visible name of the status `'paid'`. An invoice gets there through the button on its card,
 * which patches the one row whose `_id` matches. The button is shown only while the status is
 * `'open'`, and no control here leads back. With the chip `open` selected, a row that was just
 * marked no longer matches the filter of the list and moves to the other chip.
 */
const paid = text('Paid', '已付', '支払い済み');
/**
 * Builds a template for the total amount of one status. Over the sample rows, `open` gives 860 +
 * 2400 = 3260 and `paid` gives 2400. `rows` is the text of an expression, not a list: a customer's
 * card passes one that is already filtered by name, so for Lindqvist Boats the open sum is 2400.
 * `status` is placed between single quotes inside the template, so it must not contain one itself.
 */
const sumOf = (status: string, rows = 'collection.invoices') =>
  `€{{ ${rows}.filter('status', '==', '${status}').sum('amount') | number }}`;

/**
 * A button that does nothing but navigate. `to` has to be a key of `pages` below: `invoices`,
 * `draft` or `customers`. As it leaves the session state alone, going back from the draft page
 * keeps what was typed. Buttons that must first write state, such as the one on a customer's card,
 * spell out their own `onClick`.
 */
const toPage = (label: object, to: string, variant = 'secondary') => ({
  type: 'Button',
  label,
  variant,
  onClick: [{ type: 'navigate', to }],
});

/**
 * A heading with a muted line under it, used twice on each invoice card. `detail` may be a plain
 * template or a text in several languages, since the due date needs a different word order in
 * each. For invoice 102 the first pair reads "Café Marlene" and "#102 · Menu and signs"; without a
 * service the dot is left out too, and only "#102" remains.
 */
const twoLines = (heading: string, detail: string | object) => ({
  type: 'Column',
  gap: 'sm',
  children: [
    { type: 'Heading', level: 4, content: heading },
    { type: 'Text', variant: 'muted', content: detail },
  ],
});

/** The invoices of a person who works for a handful of customers. Each session holds a draft of its own. */
export const INVOICE_BOOK = {
  version: '0.1',
  meta: {
    id: 'invoice-book',
    name: text('Invoice book', '发票簿', '請求書ノート'),
    description: text(
      'Invoices, customers, and who still has to pay',
      '发票、客户，以及谁还没付款',
      '請求書と顧客、そして未払いの確認',
    ),
    theme: { preset: 'rarezaz-native', accent: 225 },
    archetype: 'library',
    i18n: { mode: 'auto', defaultLocale: 'en', supportedLocales: ['en', 'zh-Hans', 'ja'] },
    target: 'rarezaz',
    rarezaz: { window: { titleBar: 'native', initial: { w: 1100, h: 760 }, min: { w: 480, h: 480 } } },
  },
  data: {
    collections: {
      customers: {
        schema: { name: 'string', email: 'string', city: 'string' },
        seed: [
          { name: 'Lindqvist Boats', email: 'office@lindqvist.example', city: 'Gothenburg' },
          { name: 'Café Marlene', email: 'marlene@cafe.example', city: 'Hamburg' },
          { name: 'Studio Arai', email: 'hello@arai.example', city: 'Kyoto' },
        ],
      },
      invoices: {
        schema: {
          number: 'number',
          customer: 'string',
          service: 'string',
          amount: 'number',
          issued: 'date',
          due: 'date',
          status: 'string',
        },
        indexed: ['status'],
        seed: [
          {
            number: 101,
            customer: 'Lindqvist Boats',
            service: 'Website, first half',
            amount: 2400,
            issued: '2026-01-12',
            due: '2026-02-11',
            status: 'paid',
          },
          {
            number: 102,
            customer: 'Café Marlene',
            service: 'Menu and signs',
            amount: 860,
            issued: '2026-02-03',
            due: '2026-03-05',
            status: 'open',
          },
          {
            number: 103,
            customer: 'Lindqvist Boats',
            service: 'Website, second half',
            amount: 2400,
            issued: '2026-02-20',
            due: '2026-03-22',
            status: 'open',
          },
        ],
      },
    },
  },
  session: {
    initialState: { show: 'open', draft: { hours: 1, rate: 80 } },
    titleHint: { expression: 'state.draft.customer' },
  },
  operations: {
    issueInvoice: {
      description: 'Writes an invoice under the next free number.',
      paramsSchema: { customer: 'string', service: 'string', amount: 'number', due: 'string?' },
      body: `async ({ customer, service, amount, due }, ctx) => {
        const last = await ctx.operations['platform.db.aggregate']({ collection: 'invoices', op: 'max', field: 'number' });
        const number = (last.value ?? 100) + 1;
        const issued = new Date().toISOString().slice(0, 10);
        const row = { number, customer, service, amount, issued, due: due || issued, status: 'open' };
        await ctx.operations['platform.db.insert']({ collection: 'invoices', rows: [row] });
        return { number };
      }`,
    },
  },
  pages: {
    invoices: {
      type: 'Page',
      children: [
        {
          type: 'Row',
          align: 'center',
          justify: 'between',
          fit: 'content',
          children: [
            { type: 'Heading', content: text('Invoices', '发票', '請求書') },
            {
              type: 'Row',
              fit: 'content',
              gap: 'sm',
              children: [
                toPage(text('Customers', '客户', '顧客'), 'customers'),
                toPage(newInvoice, 'draft', 'primary'),
              ],
            },
          ],
        },
        {
          type: 'Grid',
          columns: 3,
          children: [
            { type: 'Stat', label: open, value: sumOf('open') },
            { type: 'Stat', label: paid, value: sumOf('paid') },
            { type: 'Stat', label: text('Customers', '客户', '顧客'), value: '{{ collection.customers.count() }}' },
          ],
        },
        {
          type: 'RadioGroup',
          variant: 'chips',
          bindTo: 'show',
          options: [
            { value: 'open', label: open },
            { value: 'paid', label: paid },
          ],
        },
        {
          type: 'List',
          source: "{{ collection.invoices.filter('status', '==', state.show) }}",
          itemKey: '_id',
          gap: 'sm',
          emptyText: text('Nothing here.', '这里没有内容。', '何もありません。'),
          children: [
            {
              type: 'Card',
              children: [
                {
                  type: 'Row',
                  align: 'center',
                  weights: [3, 2],
                  children: [
                    twoLines('{{ this.customer }}', "#{{ this.number }}{{ this.service ? ' · ' + this.service : '' }}"),
                    {
                      type: 'Row',
                      align: 'center',
                      justify: 'between',
                      fit: 'content',
                      children: [
                        twoLines(
                          '€{{ this.amount | number }}',
                          text('Due {{ this.due | date }}', '{{ this.due | date }} 到期', '期限 {{ this.due | date }}'),
                        ),
                        {
                          type: 'Button',
                          showIf: "this.status == 'open'",
                          label: text('Mark as paid', '标记为已付', '支払い済みにする'),
                          variant: 'secondary',
                          size: 'sm',
                          onClick: [
                            {
                              type: 'operation.call',
                              operation: 'platform.db.update',
                              params: {
                                collection: 'invoices',
                                where: { _id: '{{ this._id }}' },
                                patch: { status: 'paid' },
                              },
                            },
                          ],
                        },
                      ],
                    },
                  ],
                },
              ],
            },
          ],
        },
      ],
    },
    draft: {
      type: 'Page',
      width: 'narrow',
      children: [
        { type: 'Heading', content: newInvoice },
        {
          type: 'Section',
          children: [
            {
              type: 'Select',
              label: customer,
              bindTo: 'draft.customer',
              source: "{{ collection.customers.map('name') }}",
              placeholder: text('Choose a customer', '选择客户', '顧客を選ぶ'),
            },
            { type: 'TextInput', label: text('For what', '服务内容', '内容'), bindTo: 'draft.service' },
            {
              type: 'Row',
              children: [
                {
                  type: 'NumberInput',
                  label: text('Hours', '小时', '時間'),
                  bindTo: 'draft.hours',
                  min: 0,
                  step: 0.25,
                },
                { type: 'NumberInput', label: text('Rate (€)', '时薪 (€)', '単価 (€)'), bindTo: 'draft.rate', min: 0 },
                { type: 'DatePicker', label: text('Due', '到期日', '期限'), bindTo: 'draft.due' },
              ],
            },
            {
              type: 'Stat',
              label: text('Total', '合计', '合計'),
              value: '€{{ (state.draft.hours ?? 0) * (state.draft.rate ?? 0) | number }}',
            },
            {
              type: 'Row',
              fit: 'content',
              justify: 'end',
              children: [
                toPage(text('Back', '返回', '戻る'), 'invoices', 'ghost'),
                {
                  type: 'Button',
                  label: text('Issue invoice', '开具发票', '請求書を発行'),
                  disabled: '!state.draft.customer || !(state.draft.hours * state.draft.rate)',
                  onClick: [
                    {
                      type: 'operation.call',
                      operation: 'issueInvoice',
                      params: {
                        customer: '{{ state.draft.customer }}',
                        service: '{{ state.draft.service ?? "" }}',
                        amount: '{{ state.draft.hours * state.draft.rate }}',
                        due: '{{ state.draft.due ?? "" }}',
                      },
                    },
                    {
                      type: 'ui.toast',
                      variant: 'success',
                      message: template('Invoice issued', '发票已开具', '請求書を発行しました'),
                    },
                    { type: 'state.set', target: 'draft.service', value: '' },
                    { type: 'state.set', target: 'show', value: 'open' },
                    { type: 'navigate', to: 'invoices' },
                  ],
                },
              ],
            },
          ],
        },
      ],
    },
    customers: {
      type: 'Page',
      children: [
        {
          type: 'Row',
          align: 'center',
          justify: 'between',
          fit: 'content',
          children: [
            { type: 'Heading', content: text('Customers', '客户', '顧客') },
            toPage(text('Back', '返回', '戻る'), 'invoices'),
          ],
        },
        {
          type: 'List',
          source: '{{ collection.customers }}',
          itemKey: '_id',
          columns: 3,
          children: [
            {
              type: 'Card',
              title: '{{ this.name }}',
              description: '{{ this.city }}',
              children: [
                { type: 'Text', variant: 'muted', content: '{{ this.email }}' },
                {
                  type: 'Stat',
                  label: open,
                  value: sumOf('open', "collection.invoices.filter('customer', '==', this.name)"),
                },
                {
                  type: 'Button',
                  label: newInvoice,
                  variant: 'secondary',
                  size: 'sm',
                  onClick: [
                    { type: 'state.set', target: 'draft.customer', value: '{{ this.name }}' },
                    { type: 'navigate', to: 'draft' },
                  ],
                },
              ],
            },
          ],
        },
        {
          type: 'Section',
          title: text('Add a customer', '添加客户', '顧客を追加'),
          children: [
            {
              type: 'Row',
              children: [
                { type: 'TextInput', label: text('Name', '名称', '名前'), bindTo: 'customer.name' },
                { type: 'TextInput', label: text('E-mail', '电子邮箱', 'メール'), bindTo: 'customer.email' },
                { type: 'TextInput', label: text('City', '城市', '都市'), bindTo: 'customer.city' },
              ],
            },
            {
              type: 'Row',
              fit: 'content',
              justify: 'end',
              children: [
                {
                  type: 'Button',
                  label: text('Add', '添加', '追加'),
                  disabled: '!state.customer.name',
                  onClick: [
                    {
                      type: 'operation.call',
                      operation: 'platform.db.insert',
                      params: { collection: 'customers', rows: ['{{ state.customer }}'] },
                    },
                    { type: 'state.set', target: 'customer', value: null },
                  ],
                },
              ],
            },
          ],
        },
      ],
    },
  },
};
