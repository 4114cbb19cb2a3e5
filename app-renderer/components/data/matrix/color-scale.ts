import { clamp } from '#base/clamp.ts';

/** The colour of a value on a linear scale. Unless both ends are hex colours, the whole scale has the colour `from`. */
export function interpolateHexColor(from: string, to: string, min: number, max: number, value: number): string {
  const start = parseHexColor(from);
  const end = parseHexColor(to);
  if (!start || !end) return from;
  const position = min === max ? 0 : clamp((value - min) / (max - min), 0, 1);
  const channel = (index: 0 | 1 | 2) => Math.round(start[index] + (end[index] - start[index]) * position);
  return `rgb(${channel(0)}, ${channel(1)}, ${channel(2)})`;
}

function parseHexColor(text: string): [red: number, green: number, blue: number] | undefined {
  const digits = text.trim().replace(/^#/, '');
  const hex = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits;
  if (!/^[\da-f]{6}$/i.test(hex)) return undefined;
  const rgb = Number.parseInt(hex, 16);
  return [rgb >> 16, (rgb >> 8) & 0xff, rgb & 0xff];
}
