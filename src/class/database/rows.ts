import {
  eq,
  type GetColumnData,
  getTableColumns,
  getTableName,
  type InferInsertModel,
  sql,
} from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { localTime } from '../../common/local_time';
import { isEncryptedText } from '../../entity/encrypted';
import { readLater, storedTexts } from '../secrets/late_texts';
import { unreadableFields } from '../secrets/unreadable';
import { madeOnce } from './made_once';
import type { Transaction } from './open';

export type Entity = SQLiteTable & { id: SQLiteColumn; createdTime: SQLiteColumn; updatedTime: SQLiteColumn };
type Times = 'createdTime' | 'updatedTime';

/** Saves a new row with both its times. A plain insert leaves them alone, which is sometimes wanted. */
export function insertRow<T extends Entity>(
  tx: Transaction,
  entity: T,
  row: Omit<InferInsertModel<T>, Times>,
): void {
  putRow(tx, entity, row, 'insert');
}

/**
 * Changes the given fields of a row, and its time of change. If a secret can't be decrypted, an empty text
 * leaves it as it is.
 */
export function updateRow<T extends Entity>(
  tx: Transaction,
  entity: T,
  id: string,
  fields: Partial<Omit<InferInsertModel<T>, Times | 'id'>>,
): void {
  const columns: Record<string, SQLiteColumn | undefined> = getTableColumns(entity);
  const emptied = Object.entries(fields).flatMap(([name, value]) => {
    const column = value === '' ? columns[name] : undefined;
    return column && isEncryptedText(column) ? name : [];
  });
  const kept = emptied.length > 0 ? unreadableFields(tx, entity, id) : [];
  const isChanged = ([name, value]: [string, unknown]) =>
    value !== undefined && (!emptied.includes(name) || !kept.includes(name));
  const changed = Object.entries(fields).filter(isChanged);
  const names = [...changed.map(([name]) => name), 'updatedTime'];
  const put = madeOnce(tx, `update ${getTableName(entity)} ${names}`, () =>
    tx
      .update(entity)
      .set(Object.fromEntries(names.map((name) => [name, sql.placeholder(name)])) as never)
      .where(eq(entity.id, sql.placeholder('rowId')))
      .prepare(),
  );
  put.run({ ...Object.fromEntries(changed), updatedTime: localTime(), rowId: id });
}

/**
 * Saves a whole row. If there is a row with the same id, it is replaced, and only its time of creation stays.
 */
export function saveRow<T extends Entity>(
  tx: Transaction,
  entity: T,
  row: Omit<InferInsertModel<T>, Times>,
): void {
  putRow(tx, entity, row, 'replace');
}

function putRow(tx: Transaction, entity: Entity, row: object, mode: 'insert' | 'replace'): void {
  const now = localTime();
  const fields = Object.entries({ ...row, createdTime: now, updatedTime: now });
  // Missing fields get their defaults, which are part of the statement.
  const given = fields.filter(([, value]) => value !== undefined);
  const names = given.map(([name]) => name);
  const put = madeOnce(tx, `${mode} ${getTableName(entity)} ${names}`, () => {
    const places = names.map((name) => [name, sql.placeholder(name)]);
    const insert = tx.insert(entity).values(Object.fromEntries(places));
    return (mode === 'insert' ? insert : insert.onConflictDoUpdate(replacement(entity))).prepare();
  });
  put.run(Object.fromEntries(given));
}

function replacement(entity: Entity) {
  const { id, createdTime, ...others } = getTableColumns(entity);
  const given = Object.entries(others).map(([key, column]) => [
    key,
    sql`excluded.${sql.identifier(column.name)}`,
  ]);
  return { target: entity.id, set: Object.fromEntries(given) };
}

export function findRow<T extends Entity>(
  database: Transaction,
  entity: T,
  id: string,
): T['$inferSelect'] | undefined {
  const find = madeOnce(database, `find ${getTableName(entity)}`, () =>
    database
      .select()
      .from(entity)
      .where(eq(entity.id, sql.placeholder('id')))
      .prepare(),
  );
  return find.get({ id });
}

/** A row under the names of its columns, as some lists and files have it. */
export type RawRow<T extends SQLiteTable> = {
  [K in keyof T['_']['columns'] as T['_']['columns'][K]['_']['name']]: GetColumnData<T['_']['columns'][K]>;
};

/** Reads all rows of a table, with their secrets decrypted. */
export function rawRows<T extends SQLiteTable>(database: Transaction, entity: T): RawRow<T>[] {
  const columns = Object.fromEntries(
    Object.values(getTableColumns(entity)).map((column) => [column.name, column]),
  );
  const rows = database.select(storedTexts(entity, columns)).from(entity).all();
  return rows.map(readLater(entity, columns)) as RawRow<T>[];
}
