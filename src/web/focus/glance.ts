/** Milliseconds. Somebody who pauses for so long between two keys has seen the result of the keys before. */
export const GLANCE = 1000;
