/**
 * A group without texts, which would add no path to a catalogue.
 */
export default {} as const;
