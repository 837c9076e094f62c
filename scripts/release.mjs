// npm run release -- --key=PRIVATE_KEY.pem [--out=FOLDER]
// Packs a copy of the program that runs on its own, and the signed record by which installed copies find it.
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto';
import {
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { root } from './commands.mjs';
import { prepare } from './setup.mjs';

const option = (name) =>
  process.argv.find((argument) => argument.startsWith(`--${name}=`))?.slice(name.length + 3);
const keyFile = option('key');
if (!keyFile) {
  console.error('Name the Ed25519 key that signs releases: npm run release -- --key=FILE');
  process.exit(1);
}

await prepare();
// From here, since it is installed only now.
const { create } = await import('tar');
const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const platform = `${process.platform}-${process.arch}`;
const out = resolve(option('out') ?? join(root, 'dist', 'release'));
const copy = join(out, 'copy');
const privateKey = createPrivateKey(readFileSync(keyFile));

rmSync(copy, { recursive: true, force: true });
mkdirSync(copy, { recursive: true });
const [, build] = readFileSync(join(root, 'dist', 'current'), 'utf8').split('\n');
const home = join(copy, 'dist', build);
// Copies from before each build was whole are updated by the script.
for (const part of ['bin', join('scripts', 'replace_installation.mjs'), join('dist', build)]) {
  const isKept = (path) => !/^(run-\d+|made-from)$/.test(basename(path));
  cpSync(join(root, part), join(copy, part), { recursive: true, filter: isKept });
}
const node = process.platform === 'win32' ? 'node.exe' : 'node';
copyFileSync(process.execPath, join(home, node));
writeFileSync(join(copy, 'dist', 'current'), `${join('dist', build, node)}\n${build}\n`);
writeFileSync(
  join(home, 'resources', 'update_key.pem'),
  createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }),
);
addLicenceOfNode();
tellOfOldNode();

const file = `kv-term-${version}-${platform}.tar.gz`;
await create({ gzip: true, cwd: copy, file: join(out, file), portable: true }, ['.']);
const archive = join(out, file);
const sha512 = createHash('sha512').update(readFileSync(archive)).digest('hex');
const { size } = statSync(archive);
const signature = sign(null, Buffer.from([version, file, size, sha512].join('\n')), privateKey).toString(
  'base64',
);
writeFileSync(
  join(out, `latest-${platform}.json`),
  `${JSON.stringify({ version, file, size, sha512, signature }, null, 2)}\n`,
);
console.log(`${archive}\n${(size / 1024 / 1024).toFixed(1)} MB`);

/** It lies where Node was unpacked, or where the system keeps such texts. */
function addLicenceOfNode() {
  const places = [join(dirname(process.execPath), '..', 'LICENSE'), '/usr/share/doc/nodejs/LICENSE'];
  const found = places.find((place) => existsSync(place));
  if (found) copyFileSync(found, join(home, 'main', 'licences', 'node.txt'));
  else
    console.warn(`Node's licence is missing here: add it as ${join(home, 'main', 'licences', 'node.txt')}.`);
}

/** Even versions are kept for three years from their April, the others for eight months from their October. */
function tellOfOldNode() {
  const major = Number.parseInt(process.versions.node, 10);
  const end = major % 2 === 0 ? new Date(2016 + major / 2, 4) : new Date(2014 + (major - 1) / 2, 5);
  if (new Date() < end) return;
  console.warn(
    `This release brings Node ${process.versions.node}, for which no mistakes are mended since ${end.toISOString().slice(0, 7)}. Better pack it with a newer one.`,
  );
}
