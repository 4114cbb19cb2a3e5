/** Parsed, they take up to 300 MB, although 6 MB of text can hold them and a few KB when compressed. */
const MAX_VALUES = 2_000_000;

/** Whether a JSON text of unknown origin holds more values than the heap has room for. Call it before `JSON.parse`. */
export function hasTooManyValues(text: string): boolean {
  if (text.length <= MAX_VALUES) return false;
  let values = 0;
  let isInText = false;
  for (let at = 0; at < text.length; at++) {
    const char = text.charCodeAt(at);
    if (isInText) {
      if (char === BACKSLASH) at++;
      else if (char === QUOTE) isInText = false;
    } else if (char === QUOTE) isInText = true;
    // Each value but the first of a list or record follows a comma.
    else if (char === COMMA || char === BRACKET || char === BRACE) values++;
  }
  return values > MAX_VALUES;
}

const [QUOTE, BACKSLASH, COMMA, BRACKET, BRACE] = Array.from('"\\,[{', char => char.charCodeAt(0));
