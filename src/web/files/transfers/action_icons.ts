/*
 * Gives each transfer action its icon; the Record type makes a new action key without an icon a
 * type error, and both reveal actions share one.
 */
import {
  Aim,
  CircleClose,
  Delete,
  FolderOpened,
  Hide,
  RefreshRight,
  VideoPause,
  VideoPlay,
  WarningFilled,
} from '@element-plus/icons-vue';
import type { Component } from 'vue';
import type { TransferActionKey } from './transfer_client';

export const ACTION_ICONS: Record<TransferActionKey, Component> = {
  pause: VideoPause,
  resume: VideoPlay,
  cancel: CircleClose,
  retry: RefreshRight,
  probe: Aim,
  stopTracking: Hide,
  clear: Delete,
  revealSource: FolderOpened,
  revealTarget: FolderOpened,
  resolveConflict: WarningFilled,
};
