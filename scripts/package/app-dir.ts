import { copyFileSync, cpSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BuildSettings } from '#base/build-settings.ts';
import { DEEP_LINK_PROTOCOL, PACKAGE_FILE_TYPE, PRODUCT_NAME } from '#rarezaz/shared/product.ts';
import { root } from '../setup.js';
import { appRunScript } from './app-run.ts';
import { bundleHost } from './bundle.ts';
import { collectNotices } from './notices.ts';

const NAME = 'kivo-rarezaz';

/** For tools that add AppImages to the desktop's menu. The host also registers an entry of its own when it starts. */
const DESKTOP_ENTRY = `[Desktop Entry]
Type=Application
Name=${PRODUCT_NAME}
Exec=AppRun %u
Icon=${NAME}
Categories=Utility;
StartupWMClass=${NAME}
MimeType=x-scheme-handler/${DEEP_LINK_PROTOCOL};${PACKAGE_FILE_TYPE.mimeType};
`;

/** Writes the contents of the image into `folder`. The pages must have been built. */
export async function writeAppDir(folder: string, settings: BuildSettings): Promise<void> {
  const app = join(folder, 'app');
  mkdirSync(app, { recursive: true });
  await bundleHost(app, settings);
  cpSync(join(root, 'dist', 'pages'), join(app, 'pages'), { recursive: true });
  copyFileSync(join(root, 'rarezaz', 'renderer', 'icon.svg'), join(app, 'icon.svg'));
  copyFileSync(process.execPath, join(folder, 'node'));
  writeFileSync(join(folder, 'AppRun'), await appRunScript(process.execPath), { mode: 0o755 });
  writeFileSync(join(folder, 'THIRD-PARTY-NOTICES.txt'), collectNotices());
  writeFileSync(join(folder, `${NAME}.desktop`), DESKTOP_ENTRY);
  for (const name of [`${NAME}.svg`, '.DirIcon']) symlinkSync('app/icon.svg', join(folder, name));
}
