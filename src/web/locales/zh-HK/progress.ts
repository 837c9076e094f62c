/**
 * A group without texts, so it has no paths to translate.
 */
export default {};
