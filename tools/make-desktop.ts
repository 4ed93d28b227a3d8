// Makes the installable desktop application: node tools/make-desktop.ts [--feed=URL --key=PUBLIC_KEY.pem] [--version=1.2.3]
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, globSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { basename, join, relative } from 'node:path'
import { parseArgs } from 'node:util'
import { isVersion, type ReleaseSource } from '../desktop/updates/release.ts'
import { buildPage } from './build.ts'

const root = join(import.meta.dirname, '..')
const out = join(root, 'dist')
const work = join(out, 'package')
const home = join(work, 'opt/tavro-desktop')
const wheels = join(out, 'wheels')

/** Of Qt's Python modules, what draws a window with a page in it. */
const MODULES = ['Core', 'Gui', 'Widgets', 'Network', 'PrintSupport', 'WebChannel', 'WebEngineCore', 'WebEngineWidgets']
const PLUGINS = [
  'iconengines',
  'imageformats',
  'networkinformation',
  'platforminputcontexts',
  'platforms',
  'platformthemes',
  'position',
  'printsupport',
  'tls',
  'wayland-decoration-client',
  'wayland-graphics-integration-client',
  'wayland-shell-integration',
  'xcbglintegrations',
]

/** What the libraries of Qt want of the system, by the names that Debian and Ubuntu have for it. */
const DEPENDS = [
  'python3 (>= 3.10)',
  'python3-gi',
  'libasound2 | libasound2t64',
  'libatomic1',
  'libdbus-1-3',
  'libegl1',
  'libfontconfig1',
  'libgl1',
  'libglib2.0-0 | libglib2.0-0t64',
  'libnss3',
  'libsecret-1-0',
  'libxcb-cursor0',
  'libxcb-icccm4',
  'libxcb-image0',
  'libxcb-keysyms1',
  'libxcb-render-util0',
  'libxcb-shape0',
  'libxcb-xinerama0',
  'libxcomposite1',
  'libxdamage1',
  'libxkbcommon-x11-0',
  'libxkbfile1',
  'libxrandr2',
  'libxtst6',
]

/** The mail server at home may have a certificate that only this computer trusts. */
const LAUNCHER = `#!/bin/sh
export NODE_USE_SYSTEM_CA=1
exec /opt/tavro-desktop/node_modules/.bin/node /opt/tavro-desktop/desktop/main.ts "$@"
`

const MENU_ENTRY = `[Desktop Entry]
Type=Application
Name=Tavro
Comment=Mail, calendar and contacts
Exec=tavro
Icon=tavro
Terminal=false
Categories=Network;Email;Office;
StartupWMClass=tavro
`

export interface Release {
  /** Where the copies look for updates, and what these are signed with; without both they stay as they are. */
  feed?: string
  publicKey?: string
  version?: string
}

/** Gives the path of the package. */
export async function makeDesktop({ feed, publicKey, version = packageVersion() }: Release = {}): Promise<string> {
  const releases = releaseSource(feed, publicKey)
  if (!isVersion(version)) throw new Error(`${version} is no version: one has three numbers, as 1.2.0.`)
  await buildPage()
  rmSync(work, { recursive: true, force: true })
  mkdirSync(join(home, 'web'), { recursive: true })
  copyApplication(version)
  copyQt()
  writeFileSync(join(home, 'package-type.json'), JSON.stringify({ packageType: 'deb', releases }))
  writeSystemFiles()
  const path = join(out, `tavro_${version}_${architecture()}.deb`)
  writeControl(version)
  execFileSync('dpkg-deb', ['--root-owner-group', '-Zgzip', '-z1', '--build', work, path], { stdio: 'ignore' })
  rmSync(work, { recursive: true })
  return path
}

/** What is wrong here would show only when the first update does not come. */
function releaseSource(feed = '', publicKey = ''): ReleaseSource | undefined {
  if (!feed && !publicKey) return undefined
  if (!feed || !publicKey) throw new Error('Updates take --feed, where they lie, and --key, which proves them.')
  if (!URL.canParse(feed) || !feed.endsWith('/')) throw new Error('--feed has to be an address that ends in "/".')
  return { feed, publicKey }
}

function copyApplication(version: string): void {
  const isTest = (path: string) => /\.test\.tsx?$|\/desktop\/dist\b/.test(path)
  for (const name of ['desktop', 'server', 'shared', 'web/dist'])
    cpSync(join(root, name), join(home, name), { recursive: true, filter: (path) => !isTest(path) })
  const description = { ...JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')), version }
  writeFileSync(join(home, 'package.json'), JSON.stringify(description, null, 2))
  cpSync(join(root, 'package-lock.json'), join(home, 'package-lock.json'))
  execFileSync('npm', ['ci', '--omit=dev', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: home,
    stdio: 'inherit',
  })
  const packages = join(home, 'node_modules')
  for (const name of globSync(IN_PAGE, { cwd: packages })) rmSync(join(packages, name), { recursive: true })
}

/** What the built page has in it already. */
const IN_PAGE = [
  '@fontsource-variable',
  '@napi-rs/canvas*',
  '@tiptap',
  'dompurify',
  'lucide-react',
  'marked',
  'pdfjs-dist',
  'prosemirror-*',
  'react',
  'react-dom',
  'temporal-polyfill',
]

function copyQt(): void {
  const unpacked = join(out, 'qt')
  const list = join(root, 'desktop/qt/requirements.txt')
  if (!existsSync(unpacked) || statSync(unpacked).mtimeMs < statSync(list).mtimeMs) unpackQt(unpacked, list)
  const from = join(unpacked, 'PySide6')
  const to = join(home, 'python/PySide6')
  const wanted = [
    ...globSync(['*.py', 'libpyside6.*', `Qt{${MODULES.join()}}.abi3.so`], { cwd: from }),
    ...globSync(`Qt/plugins/{${PLUGINS.join()}}/*.so`, { cwd: from }),
    'Qt/libexec/QtWebEngineProcess',
    'Qt/resources',
    'Qt/translations/qtwebengine_locales',
  ]
  const libraries = librariesOf(wanted.map((path) => join(from, path))).map((path) => relative(from, path))
  for (const path of new Set([...wanted, ...libraries])) cpSync(join(from, path), join(to, path), { recursive: true })
  cpSync(join(unpacked, 'shiboken6'), join(home, 'python/shiboken6'), { recursive: true })
  execFileSync('chmod', ['-R', 'a+rX', home])
}

/** Nothing is taken that is not what it was when it was chosen. */
function unpackQt(to: string, list: string): void {
  rmSync(to, { recursive: true, force: true })
  const pip = [
    '-m',
    'pip',
    'download',
    '--quiet',
    '--no-deps',
    '--require-hashes',
    '--dest',
    wheels,
    '--requirement',
    list,
  ]
  execFileSync('python3', pip, { stdio: 'inherit' })
  for (const wheel of globSync('*.whl', { cwd: wheels }))
    execFileSync('python3', ['-m', 'zipfile', '--extract', join(wheels, wheel), to])
  rmSync(wheels, { recursive: true })
  execFileSync('chmod', ['a+x', join(to, 'PySide6/Qt/libexec/QtWebEngineProcess')])
}

/** Those of Qt's own that these files need, and that those need in turn. */
function librariesOf(files: string[]): string[] {
  const binaries = files.filter((path) => /\.so\b|Process$/.test(path))
  const said = execFileSync('ldd', binaries, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
  const found = said.matchAll(/=> (\S+\/PySide6\/\S+)/g)
  return [...new Set(Array.from(found, ([, path]) => join(path!)))]
}

function writeSystemFiles(): void {
  write('usr/bin/tavro', LAUNCHER, '755')
  write('usr/share/applications/tavro.desktop', MENU_ENTRY)
  const icons = join(work, 'usr/share/icons/hicolor')
  cpSync(join(root, 'web/public/icons/icon-512.png'), join(icons, '512x512/apps/tavro.png'))
  cpSync(join(root, 'web/public/icons/icon.svg'), join(icons, 'scalable/apps/tavro.svg'))
}

function writeControl(version: string): void {
  const size = execFileSync('du', ['-sk', work], { encoding: 'utf8' }).split('\t', 1)[0]
  const control = `Package: tavro
Version: ${version}
Architecture: ${architecture()}
Maintainer: Corvane Works
Installed-Size: ${size}
Depends: ${DEPENDS.join(', ')}
Recommends: geoclue-2.0, gnome-keyring | kwalletmanager, libcups2 | libcups2t64, pkexec | policykit-1
Section: mail
Priority: optional
Description: Mail, calendar and contacts for people who read and write their own mail
`
  write('DEBIAN/control', control)
}

function write(name: string, content: string, mode = '644'): void {
  const path = join(work, name)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, content)
  execFileSync('chmod', [mode, path])
}

export function architecture(): string {
  return execFileSync('dpkg', ['--print-architecture'], { encoding: 'utf8' }).trim()
}

function packageVersion(): string {
  return JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version
}

if (import.meta.main) {
  const { values } = parseArgs({
    options: { feed: { type: 'string' }, key: { type: 'string' }, version: { type: 'string' } },
  })
  const publicKey = values.key && readFileSync(values.key, 'utf8')
  const path = await makeDesktop({ feed: values.feed, publicKey, version: values.version })
  console.log(`${basename(path)} is in ${relative(root, join(path, '..'))}/`)
}
