// Runs a script with the Node.js version of this project, after installing missing packages.
// This file is plain JavaScript because it runs with the Node.js version of the machine.
import { spawn, spawnSync } from 'node:child_process'
import { cpSync, existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const MIN_NODE_VERSION = 20
/**
 * Buffers with transferred data are freed when V8 collects young objects. With the default limit of 16 MB for these,
 * about 100 MB of unused buffers accumulate in the meantime.
 */
const SERVER_OPTIONS = ['--max-semi-space-size=4']

const root = fileURLToPath(new URL('..', import.meta.url))
const node = `${root}node_modules/.bin/node`
const [script, ...args] = process.argv.slice(2)

if (Number.parseInt(process.versions.node, 10) < MIN_NODE_VERSION) {
  console.error(`Tavro installs with Node.js ${MIN_NODE_VERSION} or later. This is ${process.versions.node}.`)
  process.exit(1)
}
if (!isInstalled()) {
  console.log('Installing packages …')
  installPackages()
}
// Node.js needs a library that a minimal Debian doesn't include.
if (spawnSync(node, ['--version']).status !== 0) install('sh', 'tools/apt-install.sh', 'libatomic1')

const options = script === 'server/main.ts' ? SERVER_OPTIONS : []
const child = spawn(node, [...options, script, ...args], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, PATH: `${root}node_modules/.bin:${process.env.PATH}` },
})
// The script handles signals itself. This process ends when the script does.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal))
// npm runs this in a shell, which doesn't forward signals when it ends.
const { ppid } = process
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid === ppid || child.kill('SIGTERM'), 500).unref()
child.on('exit', (code) => process.exit(code ?? 1))

/** Whether the packages in the lock file are installed. The server alone doesn't need the development dependencies. */
function isInstalled() {
  const required = readPackages('package-lock.json')
  const installed = readPackages('node_modules/.package-lock.json')
  return Object.entries(required).every(([path, { version, optional, dev }]) => {
    const isOptional = path === '' || optional || (dev && script === 'server/main.ts')
    return installed[path] ? installed[path].version === version : isOptional
  })
}

function readPackages(file) {
  return existsSync(root + file) ? JSON.parse(readFileSync(root + file, 'utf8')).packages : {}
}

/**
 * Installs the packages in another directory first. A running Tavro needs the current ones, also if the connection breaks
 * in the meantime.
 */
function installPackages() {
  const directory = `${root}dist/packages`
  rmSync(directory, { recursive: true, force: true })
  for (const file of ['package.json', 'package-lock.json', '.npmrc']) cpSync(root + file, `${directory}/${file}`)
  install('npm', 'ci', '--prefix', directory, '--include=dev', '--no-audit', '--no-fund', '--loglevel=error')
  if (existsSync(`${root}node_modules`)) renameSync(`${root}node_modules`, `${directory}/old`)
  renameSync(`${directory}/node_modules`, `${root}node_modules`)
  rmSync(directory, { recursive: true, force: true })
}

function install(command, ...args) {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}
