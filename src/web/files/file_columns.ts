import { t } from '../locales';
import type { FileColumn } from './file_rows';

/** The columns of every file screen. `more` stand after the name, where there is room. */
export const fileColumns = (more: FileColumn[] = []): FileColumn[] => [
  { dataIndex: 'name', title: t('word.name'), minWidth: 120, sortable: true },
  ...more,
  { dataIndex: 'size', title: t('word.size'), width: 100, align: 'right', sortable: true, from: 360 },
  { dataIndex: 'modified', title: t('word.modified'), width: 160, sortable: true, from: 440 },
];
