// Preloaded into npm, which skips optional packages whose `engines` its own Node fails. They run on the project's Node.
const { dependencies } = require('../package.json');
Object.defineProperty(process, 'version', { value: `v${dependencies.node}` });
