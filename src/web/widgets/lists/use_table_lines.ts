import { computed, type Ref } from 'vue';
import { fieldOf, keyOf, type RowKey } from './table_columns';

/** Pixels of indentation for each level of a tree, as wide as the arrow that unfolds a row. */
const INDENT = 16;

interface TableLine<Row> {
  row: Row;
  key: string;
  depth: number;
  /** Whether the row is unfolded; missing for a row that has nothing to unfold. */
  expanded?: boolean;
}

interface Table<Row> {
  rows(): Row[];
  rowKey(): RowKey<Row>;
  expandedKeys: Ref<string[]>;
}

/** The rows of a table from top to bottom, including the `children` of unfolded ones. */
export function useTableLines<Row>({ rows, rowKey, expandedKeys }: Table<Row>) {
  const lines = computed(() => {
    const expanded = new Set(expandedKeys.value);
    const unfolded: TableLine<Row>[] = [];
    const key = rowKey();

    function unfold(siblings: Row[], depth: number): void {
      for (const row of siblings) {
        const line: TableLine<Row> = { row, key: keyOf(row, key), depth };
        unfolded.push(line);
        const children = fieldOf(row, 'children');
        if (!Array.isArray(children)) continue;
        line.expanded = expanded.has(line.key);
        if (line.expanded) unfold(children, depth + 1);
      }
    }
    unfold(rows(), 0);
    return unfolded;
  });
  const isTree = computed(() => lines.value.some((line) => line.expanded !== undefined));

  return {
    lines,
    toggle({ key, expanded }: TableLine<Row>): void {
      expandedKeys.value = expanded
        ? expandedKeys.value.filter((other) => other !== key)
        : [...expandedKeys.value, key];
    },
    /** Pixels before a row's name. Names line up, whether there is an arrow before them or not. */
    indent({ depth, expanded }: TableLine<Row>): number {
      return INDENT * (depth + (isTree.value && expanded === undefined ? 1 : 0));
    },
  };
}
