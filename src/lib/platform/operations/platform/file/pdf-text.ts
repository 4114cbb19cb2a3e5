import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
// Registers itself, so that the library needn't load it from a file of its own.
import 'pdfjs-dist/legacy/build/pdf.worker.mjs';
import { getDocument, VerbosityLevel } from 'pdfjs-dist/legacy/build/pdf.mjs';

/** Holds the character maps of Chinese and Japanese documents. */
const DATA_FOLDER = dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json'));

/** The text of all pages, line by line. */
export async function readPdfText(bytes: Uint8Array): Promise<{ text: string; pages: number }> {
  const loading = getDocument({
    // A copy, because the library takes ownership of the buffer.
    data: new Uint8Array(bytes),
    cMapUrl: join(DATA_FOLDER, 'cmaps/'),
    standardFontDataUrl: join(DATA_FOLDER, 'standard_fonts/'),
    verbosity: VerbosityLevel.ERRORS,
  });
  try {
    const document = await loading.promise;
    const texts: string[] = [];
    for (let number = 1; number <= document.numPages; number++) {
      const { items } = await (await document.getPage(number)).getTextContent();
      texts.push(items.map(item => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join(''));
    }
    return { text: texts.join('\n').replace(/[^\S\n]+/g, ' '), pages: document.numPages };
  } finally {
    await loading.destroy();
  }
}
