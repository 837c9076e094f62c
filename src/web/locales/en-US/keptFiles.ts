/**
 * Reports files whose saving was cut short. Mind what {path} means: in file it is where the
 * earlier content is kept, in incomplete it is the file that may be damaged.
 */
export default {
  title: 'Files left half saved',
  file: '{server}: “{name}” has changed since. What it held before is kept at “{path}”.',
  incomplete: '{server}: “{path}” may be incomplete. Check it, and upload it again.',
};
