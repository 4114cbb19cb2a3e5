/** A small desktop app: a list of names, to which a form adds. */
export const LIST_APP = {
  version: '0.1',
  meta: { id: 'list', name: 'Shopping list', target: 'rarezaz' },
  data: { collections: { items: { schema: { name: 'string' }, seed: [{ name: 'Milk' }] } } },
  pages: {
    home: {
      type: 'Page',
      children: [
        { type: 'TextInput', label: 'Name', bindTo: 'name' },
        {
          type: 'Button',
          label: 'Add',
          onClick: [
            {
              type: 'operation.call',
              operation: 'platform.db.insert',
              params: { collection: 'items', rows: [{ name: '{{ state.name }}' }] },
            },
          ],
        },
        {
          type: 'List',
          source: '{{ collection.items }}',
          children: [{ type: 'Text', content: '{{ this.name }}' }],
        },
      ],
    },
  },
};
