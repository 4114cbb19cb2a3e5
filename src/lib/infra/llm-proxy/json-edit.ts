// Edits JSON as text. A round trip through `JSON.parse` would round integers above 2^53 and reorder numeric keys.

/** The source text of an object's key and value, without whitespace between tokens. */
type Member = readonly [key: string, value: string];

/**
 * Sets the string at a path of keys and returns compact JSON in which all other tokens are unchanged. `json` must be a
 * valid JSON object, and so must every value along the path.
 */
export function setJsonString(json: string, [name, ...rest]: readonly string[], value: string): string {
  if (name === undefined) return JSON.stringify(value);
  const members = splitMembers(json);
  // Of duplicate keys, parsers keep the last.
  const index = members.findLastIndex(([key]) => JSON.parse(key) === name);
  const [key, previous] = members[index] ?? [JSON.stringify(name), '{}'];
  members[index < 0 ? members.length : index] = [key, setJsonString(previous, rest, value)];
  return `{${members.map(member => member.join(':')).join(',')}}`;
}

function splitMembers(json: string): Member[] {
  const members: Member[] = [];
  let key: string | undefined;
  let text = '';
  let depth = 0;
  for (const token of tokensOf(json)) {
    if (token === '}' || token === ']') depth--;
    if (depth === 1 && token === ':') {
      [key, text] = [text, ''];
    } else if (depth === 0 || (depth === 1 && token === ',')) {
      if (key !== undefined) members.push([key, text]);
      [key, text] = [undefined, ''];
    } else {
      text += token;
    }
    if (token === '{' || token === '[') depth++;
  }
  return members;
}

function* tokensOf(json: string): Generator<string> {
  const next = /["{}[\]:,]|[^\s"{}[\]:,]+/g;
  for (let match = next.exec(json); match; match = next.exec(json)) {
    if (match[0] === '"') next.lastIndex = endOfString(json, match.index);
    yield json.slice(match.index, next.lastIndex);
  }
}

/** Scans by hand, because a regular expression can overflow its stack on a string of many megabytes. */
function endOfString(json: string, start: number): number {
  let at = start + 1;
  while (at < json.length && json[at] !== '"') at += json[at] === '\\' ? 2 : 1;
  return at + 1;
}
