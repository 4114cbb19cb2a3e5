// Loaded into npm. It leaves out packages that its own Node is too old for, but they will run on the project's.
const { dependencies } = require('../package.json');
Object.defineProperty(process, 'version', { value: `v${dependencies.node}` });
