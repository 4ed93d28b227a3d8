import { replaceBidiControls } from '../../../shared/lib/plain-text.ts'
import { avoidDeviceName, shortenFileName } from '../../jmap/attachment-name.ts'

/** Characters that aren't allowed in file names on some system, or have a special meaning. */
const UNSAFE_CHARACTERS = /[\p{Cc}"*/:<>?\\|]/gu

/** The names in one folder of an archive, in lower case. Each has the number that was given to its latest duplicate. */
export type UsedNames = Map<string, number>

/** Returns a name that is valid on all systems, and that the folder doesn't contain yet. */
export function archiveName(name: string, used: UsedNames): string {
  const safe = replaceBidiControls(name.toWellFormed().normalize()).replace(UNSAFE_CHARACTERS, '_')
  const usable = avoidDeviceName(shortenFileName(safe).replace(/(?<![. ])[. ]+$/, '') || 'Unnamed')
  const dot = usable.lastIndexOf('.')
  const [stem, ending] = dot > 0 ? [usable.slice(0, dot), usable.slice(dot)] : [usable, '']
  let number = used.get(usable.toLowerCase()) ?? 1
  let unique = number === 1 ? usable : ''
  while (unique === '' || used.has(unique.toLowerCase())) unique = `${stem} (${++number})${ending}`
  used.set(usable.toLowerCase(), number)
  if (unique !== usable) used.set(unique.toLowerCase(), 1)
  return unique
}
