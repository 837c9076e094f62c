// Pictures of two or three flat tones, that read on a light and on a dark ground alike.

const accent = '#7873e5';
/**
 * The second tone beside the accent. The light and dark assistant drawings use the same two and
 * only swap them.
 */
const pale = '#a9a6f0';
/**
 * Strokes in this tone have to show on both grounds, since the pictures for missing servers have
 * no dark twin.
 */
const grey = '#8c8c9a';
/**
 * Serves the ring's track, where an opacity of 0.4 lets the ground through.
 */
const paleGrey = '#b4b4c2';
const white = '#ffffff';

/**
 * `size` sets the units and doesn't scale `inside`: shapes drawn for 24 units need the default,
 * those for 100 must pass it. An entry with 24 units and `pixels: 48` gets two pixels for each
 * unit.
 */
const square = (inside, size = 24) => ({ width: size, height: size, inside });

/** The program's mark: a bar and a prompt's arrow that together read as a K. */
const mark = (ground, line) => `
  <rect x="1" y="1" width="22" height="22" rx="6" fill="${ground}"/>
  <g fill="none" stroke="${line}" stroke-width="2.6" stroke-linecap="round" stroke-linejoin="round">
    <path d="M8 6.5v11"/><path d="M16.5 6.5L11.5 12l5 5.5"/>
  </g>`;

/**
 * The lower box ends at y 21, so a caller can lay a sign over its right end by appending it: what
 * comes later is painted on top.
 */
const server = (tone, light) => `
  <rect x="2" y="3" width="20" height="8" rx="2" fill="${tone}"/>
  <rect x="2" y="13" width="20" height="8" rx="2" fill="${tone}"/>
  <path d="M6 7h1M6 17h1M12 7h6M12 17h6" stroke="${light}" stroke-width="2" stroke-linecap="round"/>`;

/**
 * Needs 100 units. The order matters: the front sheet covers all but the top 8 units of the back
 * one, and the lens is filled with `paper` to hide the sheet's corner. The handle starts on the
 * lens's rim, about 9.2 units right of and below its centre.
 */
const emptyList = (paper, edge, line) => `
  <rect x="22" y="18" width="64" height="46" rx="6" fill="${edge}"/>
  <rect x="14" y="26" width="72" height="50" rx="6" fill="${paper}" stroke="${edge}" stroke-width="2"/>
  <path d="M24 40h28M24 50h44M24 60h20" stroke="${line}" stroke-width="4" stroke-linecap="round"/>
  <circle cx="78" cy="70" r="13" fill="${paper}" stroke="${accent}" stroke-width="3"/>
  <path d="M87.5 79.5l7 7" stroke="${accent}" stroke-width="4" stroke-linecap="round"/>`;

/**
 * `lower` is markup that goes inside the group, so it takes on the grey stroke and the missing
 * fill without naming them.
 */
const emptyServers = (lower) => `
  <g fill="none" stroke="${grey}" stroke-width="3" stroke-linecap="round">
    <rect x="18" y="22" width="64" height="22" rx="6"/>${lower}
    <path d="M30 33h1M44 33h26"/>
  </g>`;

/**
 * The shapes are fixed to 900 by 320, which each entry must repeat. `far` is painted first
 * although it is the last argument; at the right edge it stands 190 high and `near` 130, so a
 * strip of 60 stays visible.
 */
const waves = (ground, near, far) => `
  <rect width="900" height="320" fill="${ground}"/>
  <path d="M520 320C600 180 700 150 900 130V320z" fill="${far}"/>
  <path d="M640 320c60-90 140-120 260-130v130z" fill="${near}"/>`;

/**
 * The shoulders end near y 22.6 and the disc at 24, which leaves a rim of `ground` below the
 * figure.
 */
const person = (ground, figure) => `
  <circle cx="12" cy="12" r="12" fill="${ground}"/>
  <circle cx="12" cy="9.5" r="4" fill="${figure}"/>
  <path d="M4.5 20a8 8 0 0 1 15 0 12 12 0 0 1-15 0z" fill="${figure}"/>`;

/**
 * Its centre is 11,12 and its points reach 9 units each way, which leaves the upper right corner
 * to the small star.
 */
const sparkle = 'M11 3l2.2 6.8L20 12l-6.8 2.2L11 21l-2.2-6.8L2 12l6.8-2.2z';
const assistant = (tone, second) =>
  `<path d="${sparkle}" fill="${tone}"/><path d="M19 2l.8 2.2L22 5l-2.2.8L19 8l-.8-2.2L16 5l2.2-.8z" fill="${second}"/>`;
/**
 * Gives a whole entry, since it is wider than high. The star keeps its scale in the left 24 units
 * and the letters start at 28. They are real text, so their shape depends on the fonts where the
 * picture is drawn.
 */
const assistantFull = (tone, second, text) => ({
  width: 72,
  height: 24,
  inside: `${assistant(tone, second)}<text x="28" y="18" font-family="Arial, sans-serif" font-size="17" font-weight="700" fill="${text}">AI</text>`,
});

/**
 * `figure` is finished markup here, not a tone, and must come after the ground to be seen.
 */
const badge = (ground, figure) => `
  <path d="M12 1l3 2.3 3.8-.3 1 3.7 3.2 2-1.5 3.5 1.5 3.5-3.2 2-1 3.7-3.8-.3L12 23.4l-3-2.3-3.8.3-1-3.7-3.2-2 1.5-3.5L1 8.7l3.2-2 1-3.7 3.8.3z" fill="${ground}"/>
  ${figure}`;
const crown = (tone) => `<path d="M6.5 8.5l3 2.5L12 7l2.5 4 3-2.5-1 7.5h-9z" fill="${tone}"/>`;
/**
 * The place is fixed for the middle of 24 units; only the weight varies. At 48 pixels a weight of
 * 2.4 becomes 4.8 pixels.
 */
const tick = (tone, weight = 2) =>
  `<path d="M7.5 12.5l3 3 6-6.5" fill="none" stroke="${tone}" stroke-width="${weight}" stroke-linecap="round" stroke-linejoin="round"/>`;

/**
 * The quarter arc has the track's centre and radius, so it stays on the track when the picture is
 * turned about 12,12. Nothing in the drawing itself moves.
 */
const ring = (tone) => `
  <circle cx="12" cy="12" r="9" fill="none" stroke="${paleGrey}" stroke-opacity="0.4" stroke-width="2.5"/>
  <path d="M12 3a9 9 0 0 1 9 9" fill="none" stroke="${tone}" stroke-width="2.5" stroke-linecap="round"/>`;

/** Every drawing's own units; `pixels` is the width of a raster picture. */
export const solidPictures = {
  'linux.svg': square(`
    <rect x="2" y="3" width="20" height="18" rx="3" fill="#4f5468"/>
    <path d="M6 9l3 3-3 3M12 15.5h5" fill="none" stroke="${white}" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/>`),

  'logo.svg': square(mark(accent, white)),
  'header-logo.png': { ...square(mark(accent, white)), pixels: 76 },
  'kv-icon.png': { ...square(mark(accent, white)), pixels: 256 },
  'kv-notifier.png': { ...square(mark('#252525', white)), pixels: 64 },
  'kv-notifier-bg.png': { ...square(mark(white, accent)), pixels: 64 },
  'icon-user.png': { ...square(person(pale, white)), pixels: 96 },
  'login-user-bg.png': {
    width: 900,
    height: 320,
    pixels: 900,
    inside: waves('#eeedfb', '#d0cdf6', '#dfddf9'),
  },
  'login-user-bg-dark.png': {
    width: 900,
    height: 320,
    pixels: 900,
    inside: waves('#1f1e2c', '#35325c', '#2a2843'),
  },

  'warning.png': {
    ...square(
      `<circle cx="12" cy="12" r="11" fill="#e6a23c"/><path d="M12 6.5v6.5M12 17.2v0" stroke="${white}" stroke-width="2.8" stroke-linecap="round"/>`,
    ),
    pixels: 48,
  },
  'install-result.png': {
    ...square(`${server(pale, white)}<circle cx="18" cy="18" r="6" fill="#37976a"/>
      <path d="M15.5 18l1.8 1.8 3.2-3.5" fill="none" stroke="${white}" stroke-width="1.6" stroke-linecap="round" stroke-linejoin="round"/>`),
    pixels: 160,
  },
  'available.png': {
    ...square(`<circle cx="12" cy="12" r="11" fill="#37976a"/>${tick(white, 2.4)}`),
    pixels: 48,
  },
  'no-available.png': {
    ...square(
      `<circle cx="12" cy="12" r="11" fill="#cf5b6e"/><path d="M8.5 8.5l7 7M15.5 8.5l-7 7" stroke="${white}" stroke-width="2.4" stroke-linecap="round"/>`,
    ),
    pixels: 48,
  },
  'loading.svg': square(ring(accent)),
  'loading-inside.png': { ...square(ring(grey)), pixels: 48 },

  'xterm-bg-nodata.svg': square(emptyList('#ffffff', '#dcdce4', '#dcdce4'), 100),
  'xterm-bg-nodata-dark.svg': square(emptyList('#23232b', '#3d3d49', '#3d3d49'), 100),
  'server-no-data.svg': square(
    emptyServers(
      '<path d="M18 62v-2a6 6 0 0 1 6-6h8M44 54h12M68 54h8a6 6 0 0 1 6 6v2M82 72a6 6 0 0 1-6 6h-8M56 78H44M32 78h-8a6 6 0 0 1-6-6"/>',
    ),
    100,
  ),
  'xtrem-no-data.svg': square(
    `<g fill="none" stroke="${grey}" stroke-width="3" stroke-linecap="round" stroke-linejoin="round">
      <rect x="14" y="20" width="72" height="60" rx="6"/><path d="M14 34h72M28 48l9 9-9 9M46 66h16"/></g>`,
    100,
  ),

  'update-bg.png': { width: 900, height: 320, pixels: 900, inside: waves('#ffffff', '#dedcfa', '#eeedfc') },
  'update-bg-black.png': {
    width: 900,
    height: 320,
    pixels: 900,
    inside: waves('#23232b', '#37355a', '#2c2b3f'),
  },
  'update-log.svg': square(`
    <circle cx="12" cy="12" r="10" fill="${pale}"/>
    <path d="M12 6.5V12l3.5 2.5" fill="none" stroke="${white}" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/>`),

  'ai-assistant-light.svg': square(assistant(accent, pale)),
  'ai-assistant-dark.svg': square(assistant(pale, accent)),
  'ai-assistant-full-light.svg': assistantFull(accent, pale, '#252525'),
  'ai-assistant-full-dark.svg': assistantFull(pale, accent, '#cdcdcd'),

  'theme-active.png': {
    ...square(`<circle cx="12" cy="12" r="11" fill="${accent}"/>${tick(white, 2.4)}`),
    pixels: 48,
  },

  'subscribe.png': { ...square(badge(accent, crown(white))), pixels: 72 },
  'subscribe-white.png': { ...square(badge(white, crown(accent))), pixels: 72 },
  'purchased-subscribe.png': { ...square(badge('#d9a441', tick(white, 2.4))), pixels: 72 },
};
