/** In milliseconds. Whoever pauses so long between two keys has seen what became of the ones before. */
export const GLANCE = 1000;
