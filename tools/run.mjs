// Runs a script of this project under its own Node.js, after installing what is missing.
// Plain JavaScript: it starts on whatever Node.js the machine has.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const OLDEST_NODE = 20
/**
 * What passes through the server is cleared away with its young objects. With room for 16 MB of them, as usual, 100 MB of
 * buffers lie around that nobody needs any more.
 */
const SERVER_OPTIONS = ['--max-semi-space-size=4']

const root = fileURLToPath(new URL('..', import.meta.url))
const node = `${root}node_modules/.bin/node`
const [script, ...args] = process.argv.slice(2)

if (Number.parseInt(process.versions.node, 10) < OLDEST_NODE) {
  console.error(`Tavro installs with Node.js ${OLDEST_NODE} or later. This is ${process.versions.node}.`)
  process.exit(1)
}
if (!isInstalled()) {
  console.log('Installing packages …')
  install('npm', 'ci', '--no-audit', '--no-fund', '--loglevel=error')
}
// This Node.js needs a library that a minimal Debian does not have.
if (spawnSync(node, ['--version']).status !== 0) install('sh', 'tools/apt-install.sh', 'libatomic1')

const options = script === 'server/main.ts' ? SERVER_OPTIONS : []
const child = spawn(node, [...options, script, ...args], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, PATH: `${root}node_modules/.bin:${process.env.PATH}` },
})
// The script decides what a signal means; this process ends with it.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal))
// npm runs this in a shell, which ends at a signal without passing it on.
const { ppid } = process
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid === ppid || child.kill('SIGTERM'), 500).unref()
child.on('exit', (code) => process.exit(code ?? 1))

/** Whether npm has installed what the lock file names. Serving needs none of the development's packages. */
function isInstalled() {
  const wanted = packages('package-lock.json')
  const there = packages('node_modules/.package-lock.json')
  return Object.entries(wanted).every(([path, { version, optional, dev }]) => {
    const unused = path === '' || optional || (dev && script === 'server/main.ts')
    return there[path] ? there[path].version === version : unused
  })
}

function packages(file) {
  return existsSync(root + file) ? JSON.parse(readFileSync(root + file, 'utf8')).packages : {}
}

function install(command, ...args) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}
