import { index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core';
import { baseColumns } from './base';
import { encryptedText, lockedText } from './encrypted';
import { TermGroup } from './term_group';

/** Saved hosts. A reference to no record is "0" or empty. */
export const Terminal = sqliteTable(
  'terminals',
  {
    ...baseColumns,
    name: text('name').notNull().default(''),
    host: text('host').notNull().default(''),
    port: integer('port').notNull().default(0),
    /** 0 is a password, 1 a private key, 2 a shared login. */
    auType: integer('au_type').notNull().default(0),
    user: text('user').notNull().default(''),
    pass: encryptedText('pass').notNull().default(''),
    privateKey: encryptedText('private_key').notNull().default(''),
    passphrase: encryptedText('passphrase').notNull().default(''),
    credentialId: text('credential_id').notNull().default('0'),
    mapDrive: integer('map_drive').notNull().default(0),
    /** 0 connects directly, 1 through the saved proxy, 2 through the jump host. */
    proxyType: integer('proxy_type').notNull().default(0),
    proxyId: text('proxy_id').notNull().default('0'),
    jumpId: text('jump_id').notNull().default('0'),
    videoAudio: integer('video_audio').notNull().default(0),
    /** 0 is Linux with SSH, 1 is Windows. */
    osType: integer('os_type').notNull().default(0),
    iconName: text('icon_name').notNull().default('server'),
    remark: lockedText('remark').notNull().default(''),
    homeDir: text('home_dir').notNull().default('/'),
    /** The position within the group, from 1. */
    sort: integer('sort').notNull().default(0),
    /** Null for a host outside the groups. */
    groupId: text('group_id').references(() => TermGroup.id, { onDelete: 'set null' }),
  },
  (table) => [
    index('terminals_place').on(table.groupId, table.sort),
    // For each new host, this index finds an existing one with the same login, even among the thousands of an
    // import.
    index('terminals_login').on(table.host, table.port, table.user),
  ],
);
