// The three count formatters round differently on purpose: each suits the place named in its comment.
import { MICRO_CREDITS_PER_CREDIT } from '#rarezaz/shared/cloud.ts';

const THOUSAND = 1000;
const TEN_THOUSAND = 10_000;
const MILLION = 1_000_000;
const KB = 1024;
const MB = 1024 ** 2;
const GB = 1024 ** 3;

export const formatCredits = (microCredits: number): string =>
  (microCredits / MICRO_CREDITS_PER_CREDIT).toLocaleString('en-US', {
    minimumFractionDigits: 2,
    maximumFractionDigits: 2,
  });

/** For token quotas: "999", "2k", "1M", "1.3M". */
export function formatTokenCount(value: number): string {
  const count = toCount(value);
  if (count >= MILLION) return `${(count / MILLION).toFixed(count % MILLION === 0 ? 0 : 1)}M`;
  return count >= THOUSAND ? `${Math.round(count / THOUSAND)}k` : `${count}`;
}

/** For statistics: "9,999", "12k", "1.2M", and "1.2万" in Chinese. */
export function formatCount(value: number, locale: string): string {
  const count = toCount(value);
  if (count < TEN_THOUSAND) return count.toLocaleString('en-US');
  if (locale.startsWith('zh')) return `${upToOneDecimal(count / TEN_THOUSAND)}万`;
  return count >= MILLION ? `${upToOneDecimal(count / MILLION)}M` : `${Math.round(count / THOUSAND)}k`;
}

/** For running token totals, which always keep their decimal: "999", "1.0k", "1.3M". */
export function formatCompact(value: number): string {
  if (value >= MILLION) return `${(value / MILLION).toFixed(1)}M`;
  return value >= THOUSAND ? `${(value / THOUSAND).toFixed(1)}k` : `${value}`;
}

export function formatBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 KB';
  if (bytes >= GB) return `${(bytes / GB).toFixed(2)} GB`;
  return bytes >= MB ? `${(bytes / MB).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / KB))} KB`;
}

const toCount = (value: number): number => Math.max(0, Math.floor(value));
const upToOneDecimal = (value: number): string => value.toFixed(1).replace(/\.0$/, '');
