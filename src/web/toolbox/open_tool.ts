/** The id of the element with the open tool, for moving the focus there. */
export const OPEN_TOOL = 'open-tool';
