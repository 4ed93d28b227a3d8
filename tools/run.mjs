// Runs a script of this project under its own Node.js, after installing what is missing.
// Plain JavaScript: it starts on whatever Node.js the machine has.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const lock = readFileSync(`${root}package-lock.json`, 'utf8')
const installed = `${root}node_modules/.installed-lock`
const node = `${root}node_modules/.bin/node`

if (!existsSync(installed) || readFileSync(installed, 'utf8') !== lock) {
  console.log('Installing packages …')
  install('npm', 'ci', '--no-audit', '--no-fund', '--loglevel=error')
  // This Node.js needs a library that a minimal Debian does not have.
  if (spawnSync(node, ['--version']).status !== 0) install('sh', 'tools/apt-install.sh', 'libatomic1')
  writeFileSync(installed, lock)
}

const [script, ...args] = process.argv.slice(2)
const child = spawn(node, [script, ...args], {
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

function install(command, ...args) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}
