/** Compares models by their names, since gateways and clouds write the same model in many ways. */

/** The region and the maker ahead of a name, such as "us.anthropic." */
const REGION_AND_MAKER = /^([a-z]+(-[a-z]+)*\.)+(?=[a-z])/;
/** The end of a name that stands for one day's state of a model, or for the newest. */
const STATE = /-(\d{4}-\d\d-\d\d|\d{8}|\d{6}|\d{4}|latest|v\d+)$/;

/** The name of a model without its maker, its day and its variant, and with one way to write a version. */
export function plainModelName(model: string): string {
  const name = model.trim().toLowerCase().split('/').at(-1) ?? '';
  const bare = (name.split(/[:@]/)[0] ?? '').replace(REGION_AND_MAKER, '').replaceAll('.', '-');
  return bare.replace(STATE, '').replace(STATE, '');
}

/**
 * Finds the name that means this model, or the one of which it is a variant. Another version is another
 * model: "x-4-8" is no variant of "x-4".
 */
export function familyIn<Name extends string>(names: readonly Name[], model: string): Name | undefined {
  const asked = plainModelName(model);
  let found: Name | undefined;
  for (const name of names) {
    const known = name.replaceAll('.', '-');
    const rest = asked.slice(known.length);
    const isMeant = asked.startsWith(known) && (rest === '' || /^-[a-z]/.test(rest));
    if (isMeant && known.length > (found?.length ?? 0)) found = name;
  }
  return found;
}
