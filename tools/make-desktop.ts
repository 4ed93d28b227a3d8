// Creates the installable package of the desktop application:
// node tools/make-desktop.ts [--feed=URL --key=PUBLIC_KEY.pem] [--version=1.2.3]
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, globSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { basename, join, relative } from 'node:path'
import { parseArgs } from 'node:util'
import { isVersion, type ReleaseSource } from '../desktop/updates/release.ts'
import { buildPage } from './build.ts'

const root = join(import.meta.dirname, '..')
const OUTPUT_DIRECTORY = join(root, 'dist')
/**
 * The root of the installed file system: what is written to usr/bin here ends up in /usr/bin.
 */
const PACKAGE_DIRECTORY = join(OUTPUT_DIRECTORY, 'package')
/**
 * The launcher contains this path as /opt/tavro-desktop, so both have to change together.
 */
const APPLICATION_DIRECTORY = join(PACKAGE_DIRECTORY, 'opt/tavro-desktop')
const WHEEL_DIRECTORY = join(OUTPUT_DIRECTORY, 'wheels')

/** The Python modules of Qt that the application needs. */
const QT_MODULES = [
  'Core',
  'Gui',
  'Widgets',
  'Network',
  'PrintSupport',
  'WebChannel',
  'WebEngineCore',
  'WebEngineWidgets',
]
/**
 * Folders in Qt/plugins. Plugins are loaded by name at run time, so ldd doesn't find them from the
 * modules and they have to be listed.
 */
const QT_PLUGINS = [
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

/** The packages that Qt's libraries need. Some of them have different names in Debian and Ubuntu. */
const DEPENDENCIES = [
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

/** NODE_USE_SYSTEM_CA lets users connect to mail servers whose certificate only their own computer trusts. */
const LAUNCHER = `#!/bin/sh
export NODE_USE_SYSTEM_CA=1
exec /opt/tavro-desktop/node_modules/.bin/node /opt/tavro-desktop/desktop/main.ts "$@"
`

/**
 * Exec and Icon refer to the names under which writeSystemFiles installs the launcher and the
 * icons.
 */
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

export interface PackageOptions {
  /** The update feed, and the key that verifies its packages. Without them, the application doesn't update itself. */
  feed?: string
  /**
   * The text of the key, not the path of its file.
   */
  publicKey?: string
  version?: string
}

/** Creates the package and returns its path. */
export async function makeDesktop({
  feed,
  publicKey,
  version = packageVersion(),
}: PackageOptions = {}): Promise<string> {
  // Options are checked before the slow build, so a mistake is reported at once.
  const releases = releaseSource(feed, publicKey)
  if (!isVersion(version))
    throw new Error(`${version} is not a valid version. It has to consist of three numbers, such as 1.2.0.`)
  await buildPage()
  // Files left by a run that failed would otherwise get into the package.
  rmSync(PACKAGE_DIRECTORY, { recursive: true, force: true })
  mkdirSync(join(APPLICATION_DIRECTORY, 'web'), { recursive: true })
  copyApplication(version)
  copyQt()
  // JSON.stringify leaves out undefined values, so without a feed the file has no "releases" at
  // all.
  writeFileSync(join(APPLICATION_DIRECTORY, 'package-type.json'), JSON.stringify({ packageType: 'deb', releases }))
  writeSystemFiles()
  const path = join(OUTPUT_DIRECTORY, `tavro_${version}_${architecture()}.deb`)
  // Has to come after all other files are in place, since it measures their size.
  writeControl(version)
  // The files belong to root in the package, whoever builds it. The lowest gzip level trades size
  // for speed.
  execFileSync('dpkg-deb', ['--root-owner-group', '-Zgzip', '-z1', '--build', PACKAGE_DIRECTORY, path], {
    stdio: 'ignore',
  })
  rmSync(PACKAGE_DIRECTORY, { recursive: true })
  return path
}

/** Checks the options, since a mistake would otherwise become apparent only when the first update isn't found. */
function releaseSource(feed = '', publicKey = ''): ReleaseSource | undefined {
  if (!feed && !publicKey) return undefined
  if (!feed || !publicKey)
    throw new Error(
      'Updates need both --feed, the URL of the update feed, and --key, the public key that verifies the packages.',
    )
  if (!URL.canParse(feed) || !feed.endsWith('/')) throw new Error('--feed has to be a URL that ends with "/".')
  return { feed, publicKey }
}

function copyApplication(version: string): void {
  // The filter gets the source path. Rejecting a folder, such as desktop/dist, also skips
  // everything in it.
  const isTest = (path: string) => /\.test\.tsx?$|\/desktop\/dist\b/.test(path)
  for (const name of ['desktop', 'server', 'shared', 'web/dist'])
    cpSync(join(root, name), join(APPLICATION_DIRECTORY, name), { recursive: true, filter: (path) => !isTest(path) })
  // The version comes last to replace the one in package.json, so the installed application and
  // its package agree.
  const packageJson = { ...JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')), version }
  writeFileSync(join(APPLICATION_DIRECTORY, 'package.json'), JSON.stringify(packageJson, null, 2))
  cpSync(join(root, 'package-lock.json'), join(APPLICATION_DIRECTORY, 'package-lock.json'))
  // Needs both files copied above. It also has to install node_modules/.bin/node, which the
  // launcher runs.
  execFileSync('npm', ['ci', '--omit=dev', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: APPLICATION_DIRECTORY,
    stdio: 'inherit',
  })
  const packages = join(APPLICATION_DIRECTORY, 'node_modules')
  // The patterns are matched against what is installed, so a name without a match is skipped
  // rather than failing.
  for (const name of globSync(BUNDLED_PACKAGES, { cwd: packages })) rmSync(join(packages, name), { recursive: true })
}

/** Packages that only the page uses. The build already includes them. */
const BUNDLED_PACKAGES = [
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
  const unpacked = join(OUTPUT_DIRECTORY, 'qt')
  const list = join(root, 'desktop/qt/requirements.txt')
  // The unpacked Qt is kept between builds and only replaced when the list is newer. Deleting
  // dist/qt forces a new download.
  if (!existsSync(unpacked) || statSync(unpacked).mtimeMs < statSync(list).mtimeMs) unpackQt(unpacked, list)
  const from = join(unpacked, 'PySide6')
  const to = join(APPLICATION_DIRECTORY, 'python/PySide6')
  // All paths are relative to PySide6. The braces become, for example,
  // Qt{Core,Gui,Widgets}.abi3.so. The last three entries are named because ldd reports only linked
  // libraries, not helper programs or data.
  const paths = [
    ...globSync(['*.py', 'libpyside6.*', `Qt{${QT_MODULES.join()}}.abi3.so`], { cwd: from }),
    ...globSync(`Qt/plugins/{${QT_PLUGINS.join()}}/*.so`, { cwd: from }),
    'Qt/libexec/QtWebEngineProcess',
    'Qt/resources',
    'Qt/translations/qtwebengine_locales',
  ]
  // ldd needs full paths. Making its results relative again lets the set below drop those already
  // listed, and keeps each file in the same place relative to the others.
  const libraries = librariesOf(paths.map((path) => join(from, path))).map((path) => relative(from, path))
  for (const path of new Set([...paths, ...libraries])) cpSync(join(from, path), join(to, path), { recursive: true })
  cpSync(join(unpacked, 'shiboken6'), join(APPLICATION_DIRECTORY, 'python/shiboken6'), { recursive: true })
  // Covers the files of copyApplication too, so it has to run after it. The capital X makes only
  // folders and files that are already executable for someone executable for all.
  execFileSync('chmod', ['-R', 'a+rX', APPLICATION_DIRECTORY])
}

/**
 * Downloads Qt and unpacks it. The hashes in the list prove that the files haven't been changed since they were chosen.
 */
function unpackQt(to: string, list: string): void {
  // Otherwise, files of an earlier Qt version could remain among the new ones.
  rmSync(to, { recursive: true, force: true })
  // With --no-deps, the list has to name every package that is needed, including shiboken6.
  const pip = [
    '-m',
    'pip',
    'download',
    '--quiet',
    '--no-deps',
    '--require-hashes',
    '--dest',
    WHEEL_DIRECTORY,
    '--requirement',
    list,
  ]
  execFileSync('python3', pip, { stdio: 'inherit' })
  for (const wheel of globSync('*.whl', { cwd: WHEEL_DIRECTORY }))
    execFileSync('python3', ['-m', 'zipfile', '--extract', join(WHEEL_DIRECTORY, wheel), to])
  // The loop above unpacks every wheel in this folder, so old ones must not stay for the next run.
  rmSync(WHEEL_DIRECTORY, { recursive: true })
  // Python's zipfile doesn't restore permissions. Without this, the chmod in copyQt would leave
  // the program not executable.
  execFileSync('chmod', ['a+x', join(to, 'PySide6/Qt/libexec/QtWebEngineProcess')])
}

/** Returns the Qt libraries that these files depend on, directly or indirectly. */
function librariesOf(files: string[]): string[] {
  // ldd can only read binaries, so Python files and data folders are left out. Names such as
  // libpyside6.abi3.so.6 match too.
  const binaries = files.filter((path) => /\.so\b|Process$/.test(path))
  const output = execFileSync('ldd', binaries, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
  // Takes the path after the arrow in lines such as "libQt6Core.so.6 =>
  // /x/PySide6/Qt/lib/libQt6Core.so.6 (0x7f)". System libraries lie elsewhere and are left to
  // DEPENDENCIES.
  const matches = output.matchAll(/=> (\S+\/PySide6\/\S+)/g)
  // With one argument, join only normalizes: PySide6/Qt/plugins/tls/../../lib/a.so becomes
  // PySide6/Qt/lib/a.so. Different spellings of one file then count once.
  return [...new Set(Array.from(matches, ([, path]) => join(path!)))]
}

function writeSystemFiles(): void {
  write('usr/bin/tavro', LAUNCHER, '755')
  write('usr/share/applications/tavro.desktop', MENU_ENTRY)
  const icons = join(PACKAGE_DIRECTORY, 'usr/share/icons/hicolor')
  cpSync(join(root, 'web/public/icons/icon-512.png'), join(icons, '512x512/apps/tavro.png'))
  cpSync(join(root, 'web/public/icons/icon.svg'), join(icons, 'scalable/apps/tavro.svg'))
}

function writeControl(version: string): void {
  // du prints the size in KiB, a tab and the path. Installed-Size is in KiB as well, so the first
  // part is used as it is.
  const size = execFileSync('du', ['-sk', PACKAGE_DIRECTORY], { encoding: 'utf8' }).split('\t', 1)[0]
  const control = `Package: tavro
Version: ${version}
Architecture: ${architecture()}
Maintainer: Corvane Works
Installed-Size: ${size}
Depends: ${DEPENDENCIES.join(', ')}
Recommends: geoclue-2.0, gnome-keyring | kwalletmanager, libcups2 | libcups2t64, pkexec | policykit-1
Section: mail
Priority: optional
Description: Mail, calendar and contacts for people who read and write their own mail
`
  write('DEBIAN/control', control)
}

/**
 * The name is relative to the package's root. The mode is set by chmod, since the umask could
 * reduce one given while writing.
 */
function write(name: string, content: string, mode = '644'): void {
  const path = join(PACKAGE_DIRECTORY, name)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, content)
  execFileSync('chmod', [mode, path])
}

/**
 * Returns the architecture of the building machine, such as "amd64". The file name and the control
 * file both use it.
 */
export function architecture(): string {
  return execFileSync('dpkg', ['--print-architecture'], { encoding: 'utf8' }).trim()
}

/**
 * Called only if no version is given, since default values are evaluated when needed.
 */
function packageVersion(): string {
  return JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')).version
}

// Has to stay at the end: makeDesktop uses constants such as BUNDLED_PACKAGES, which can't be read
// before their own lines have run.
if (import.meta.main) {
  const { values } = parseArgs({
    options: { feed: { type: 'string' }, key: { type: 'string' }, version: { type: 'string' } },
  })
  // Without --key this stays undefined, and releaseSource decides whether that fits the feed.
  const publicKey = values.key && readFileSync(values.key, 'utf8')
  const path = await makeDesktop({ feed: values.feed, publicKey, version: values.version })
  console.log(`${basename(path)} is in ${relative(root, join(path, '..'))}/`)
}
