import type { Database } from 'better-sqlite3';
import { SQL } from 'drizzle-orm';
import {
  type ForeignKey,
  getTableConfig,
  type SQLiteColumn,
  SQLiteSyncDialect,
  type SQLiteTable,
} from 'drizzle-orm/sqlite-core';

const dialect = new SQLiteSyncDialect();
const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`;

/** Adds missing tables, columns and indexes. Nothing is ever dropped or rebuilt. */
export function keepSchema(client: Database, entities: SQLiteTable[]): void {
  client.transaction(() => {
    for (const entity of entities) keepTable(client, entity);
  })();
}

function keepTable(client: Database, entity: SQLiteTable): void {
  const { name, columns, indexes, primaryKeys, foreignKeys } = getTableConfig(entity);
  const definition = (column: SQLiteColumn) => columnSql(column) + referenceSql(column, foreignKeys);
  const present = new Set(
    (client.pragma(`table_info(${quoted(name)})`) as { name: string }[]).map((row) => row.name),
  );
  if (present.size === 0) {
    const keys = primaryKeys.map(
      (key) => `PRIMARY KEY (${key.columns.map((one) => quoted(one.name)).join(', ')})`,
    );
    client.exec(`CREATE TABLE ${quoted(name)} (${[...columns.map(definition), ...keys].join(', ')})`);
  } else {
    for (const column of columns.filter((one) => !present.has(one.name))) {
      client.exec(`ALTER TABLE ${quoted(name)} ADD COLUMN ${definition(column)}`);
    }
  }
  for (const { config } of indexes) {
    const on = config.columns.map((column) =>
      column instanceof SQL ? sqlText(column) : quoted(column.name ?? ''),
    );
    const where = config.where ? ` WHERE ${sqlText(config.where)}` : '';
    client.exec(
      `CREATE ${config.unique ? 'UNIQUE ' : ''}INDEX IF NOT EXISTS ${quoted(config.name)} ON ${quoted(name)} (${on.join(', ')})${where}`,
    );
  }
}

function columnSql(column: SQLiteColumn): string {
  const parts = [quoted(column.name), column.getSQLType()];
  if (column.primary) parts.push('PRIMARY KEY');
  if (column.notNull) parts.push('NOT NULL');
  if (column.default !== undefined) parts.push(`DEFAULT ${literal(column.default)}`);
  return parts.join(' ');
}

function referenceSql(column: SQLiteColumn, foreignKeys: ForeignKey[]): string {
  const key = foreignKeys.find((one) => one.reference().columns.includes(column));
  if (!key) return '';
  const { foreignTable, foreignColumns } = key.reference();
  const target = foreignColumns.map((one) => quoted(one.name)).join(', ');
  const action = key.onDelete ? ` ON DELETE ${key.onDelete}` : '';
  return ` REFERENCES ${quoted(getTableConfig(foreignTable).name)} (${target})${action}`;
}

function literal(value: unknown): string {
  if (value instanceof SQL) return `(${sqlText(value)})`;
  return typeof value === 'string' ? `'${value.replaceAll("'", "''")}'` : String(Number(value));
}

function sqlText(expression: SQL): string {
  return dialect.sqlToQuery(expression.inlineParams()).sql;
}
