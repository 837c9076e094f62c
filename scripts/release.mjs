// npm run release -- --key=PRIVATE_KEY.pem [--out=FOLDER]
// Packs a copy of the program that runs on its own, and the signed record by which installed copies find it.
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto';
import {
  copyFileSync,
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join, resolve } from 'node:path';
import { prepare, root, runNpm } from './setup.mjs';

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
for (const part of [
  'bin',
  'resources',
  'scripts',
  'package.json',
  'package-lock.json',
  '.npmrc',
  `dist/${build}`,
]) {
  cpSync(join(root, part), join(copy, part), { recursive: true });
}
const node = join('bin', process.platform === 'win32' ? 'node.exe' : 'node');
copyFileSync(process.execPath, join(copy, node));
writeFileSync(join(copy, 'dist', 'current'), `${node}\n${build}\n`);
writeFileSync(
  join(copy, 'resources', 'update_key.pem'),
  createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }),
);
runNpm(['ci', '--omit=dev'], { cwd: copy });
leaveOutWhatBuildsNeed(join(copy, 'node_modules'));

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

/** Sources, objects, types and maps: two thirds of all that is installed, and nothing of it ever runs. */
function leaveOutWhatBuildsNeed(packages) {
  const unused = /\.(c|cc|cpp|cxx|h|hpp|asm|S|gypi?|mk|o|a|d|lib|pdb|map|ts|mts|cts)$/;
  for (const entry of readdirSync(packages, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    if (entry.isFile() && unused.test(entry.name)) rmSync(path);
  }
  rmSync(join(packages, 'better-sqlite3', 'build', 'Release', 'obj.target'), {
    recursive: true,
    force: true,
  });
  const terminals = join(packages, 'node-pty');
  for (const name of readdirSync(join(terminals, 'prebuilds'))) {
    if (name !== platform) rmSync(join(terminals, 'prebuilds', name), { recursive: true });
  }
  if (process.platform !== 'win32') rmSync(join(terminals, 'third_party'), { recursive: true, force: true });
}
