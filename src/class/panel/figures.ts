/*
 * Reduces a panel's untrusted answer to the known figures, part by part, and drops what has
 * another type instead of failing.
 */
import { isPlainRecord } from '../../rules/records';
import type { PanelFigures } from '../../types/panel';

/**
 * The `satisfies` clause makes the compiler demand an entry for each part but `loads`, which is a
 * list and is checked separately.
 */
const FIGURES = {
  cpu: { usedPct: 'number', cores: 'number', GHz: 'number' },
  mem: { used: 'number', total: 'number', usedPct: 'number' },
  disk: { used: 'number', total: 'number', usedPct: 'number' },
  network: { txBytes: 'number', rxBytes: 'number' },
  sys: {
    ...{ platform: 'string', platformVersion: 'string', kernel: 'string' },
    ...{ runtime: 'number', publicIp: 'string' },
  },
} as const satisfies { [Part in Exclude<keyof PanelFigures, 'loads'>]: Record<string, 'number' | 'string'> };

/**
 * Reads the figures that can be shown from a panel's answer. A value of an unexpected type counts as missing.
 */
export function readFigures(answer: unknown): PanelFigures {
  if (!isPlainRecord(answer)) return {};
  const { loads } = answer;
  const parts = Object.entries(FIGURES).map(([part, kinds]) => [part, ofKinds(answer[part], kinds)]);
  // One value that isn't a number drops the whole list, while an empty list is kept.
  const isLoads = Array.isArray(loads) && loads.every((load) => typeof load === 'number');
  return { ...Object.fromEntries(parts), ...(isLoads && { loads }) };
}

function ofKinds(part: unknown, kinds: Record<string, string>): Record<string, unknown> {
  const figures = isPlainRecord(part) ? part : {};
  // An unknown name has no kind and is dropped too: of `{ usedPct: 12, cores: '8', x: 1 }` in
  // `cpu`, only `usedPct` stays.
  return Object.fromEntries(Object.entries(figures).filter(([name, value]) => typeof value === kinds[name]));
}
