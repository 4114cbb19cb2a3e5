// `npm run package`: builds the AppImage and its release feed.
import { errorMessage } from '#base/error-message.ts';
import { buildPackage } from './build-package.ts';
import { type PackageOptions, readOptions, USAGE } from './options.ts';

function optionsOrExit(): PackageOptions {
  try {
    if (process.platform !== 'linux') throw new Error('The AppImage can only be built on Linux');
    return readOptions(process.argv.slice(2));
  } catch (error) {
    console.error(`${errorMessage(error)}\n\n${USAGE}`);
    process.exit(2);
  }
}

const options = optionsOrExit();
const { image, feed } = await buildPackage(options);
console.log(`Wrote ${image}\nWrote ${feed}`);
if (!options.settings.cloudUrl) console.warn('No --cloud-url: this build reaches a service only with KIVO_CLOUD_URL.');
if (!options.settings.feedPublicKey) console.warn('No public key: this build will not update itself.');
if (!options.privateKey) console.warn('No KIVO_UPDATE_PRIVATE_KEY: the feed is unsigned, and hosts will reject it.');
