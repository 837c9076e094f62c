/**
 * Has no texts, but still gives importers an object as the default export.
 */
export default {};
