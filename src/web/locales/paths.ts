import type { NamesIn } from '../../rules/texts/values';
import type texts from './zh-CN';

type Texts = typeof texts;

type PathsOf<Group> = {
  [Key in keyof Group & string]: Group[Key] extends string ? Key : `${Key}.${PathsOf<Group[Key]>}`;
}[keyof Group & string];

/** All paths that have a text, so that a misspelt one doesn't compile. */
export type TextPath = PathsOf<Texts>;

type TextAt<Group, Path> = Path extends `${infer Key}.${infer Rest}`
  ? Key extends keyof Group
    ? TextAt<Group[Key], Rest>
    : never
  : Path extends keyof Group
    ? Group[Path]
    : never;

/** The named values that a text needs. For a path that is only known at run time, any values are allowed. */
export type TextArguments<Path extends TextPath> = TextPath extends Path
  ? [values?: Record<string, string | number>]
  : [NamesIn<TextAt<Texts, Path>>] extends [never]
    ? []
    : [values: Record<NamesIn<TextAt<Texts, Path>>, string | number>];
