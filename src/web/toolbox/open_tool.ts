/** The id of the place where the open tool is drawn, for whoever leads the person there. */
export const OPEN_TOOL = 'open-tool';
