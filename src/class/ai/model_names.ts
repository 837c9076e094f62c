/** What the name of a model tells, whoever offers it: gateways and clouds write the same model in many ways. */

/** Such as "us.anthropic." */
const REGION_AND_MAKER = /^([a-z]+(-[a-z]+)*\.)+(?=[a-z])/;
/** Of one day's state of a model, or of the newest. */
const STATE = /-(\d{4}-\d\d-\d\d|\d{8}|\d{6}|\d{4}|latest|v\d+)$/;

/** Without its maker's name, its day and its variant, and with one way to write a version. */
export function plainModelName(model: string): string {
  const name = model.trim().toLowerCase().split('/').at(-1) ?? '';
  const bare = (name.split(/[:@]/)[0] ?? '').replace(REGION_AND_MAKER, '').replaceAll('.', '-');
  return bare.replace(STATE, '').replace(STATE, '');
}

/**
 * The one of the names whose model this is, or whose variant. Another version is another model: "x-4-8" is no variant of
 * "x-4".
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
