import { hasControls } from '../../shared/lib/plain-text.ts'

const IN_ADDRESS = /^[!-~]*%[\dA-F]{2}[!-~]*$/i
/** Of two items with one name, mail servers give one a number, whatever else they store. */
const NUMBER = / \(\d+\)(?=(?:\.[^.]*)?$)/

/** Signs that some programs leave in an address as they are, where most write numbers. */
const LEFT_BY_SOME = ['', "!'()*", '$&+,:;=@', "!$&'()*+,:;=@"]
const NUMBERS_OF_SIGNS = /%(?:2[1467-9A-C]|3[ABD]|40)/g
const SAME_IN_ADDRESS = /^[\w.~-]*$/

/** A name as people know it. What comes by WebDAV some mail servers name as it stands in its address: "My%20house.jpg". */
export function knownName(stored: unknown): string {
  const name = typeof stored === 'string' ? stored : ''
  if (!IN_ADDRESS.test(name.replace(NUMBER, ''))) return name
  try {
    const known = decodeURIComponent(name)
    return /^\.\.?$|[/\\]/.test(known) || hasControls(known) ? name : known
  } catch {
    // A percent sign that means one.
    return name
  }
}

/** Mac computers send accents apart from their letters: the same name in other bytes. */
export function sameName(stored: unknown, known: string): boolean {
  return typeof stored === 'string' && knownName(stored).normalize() === known.normalize()
}

/** A name as most programs write it in an address. */
export function nameInAddress(name: string): string {
  const written = encodeURIComponent(name.toWellFormed())
  return written.replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)
}

/** All in which a name can be stored. */
export function formsOfName(name: string): string[] {
  if (SAME_IN_ADDRESS.test(name)) return [name]
  const forms = [name.normalize(), name.normalize('NFD')]
  const plain = forms.filter((form) => knownName(form) === form)
  const written = [...new Set(forms)].flatMap((form) => {
    const inAddress = nameInAddress(form)
    const byPrograms = LEFT_BY_SOME.map((left) =>
      inAddress.replace(NUMBERS_OF_SIGNS, (code) =>
        left.includes(decodeURIComponent(code)) ? decodeURIComponent(code) : code,
      ),
    )
    const [number] = NUMBER.exec(form) ?? []
    return number ? [...byPrograms, form.split(number).map(nameInAddress).join(number)] : byPrograms
  })
  const inSmallLetters = written.map((form) => form.replace(/%../g, (code) => code.toLowerCase()))
  return [...new Set([...plain, ...written, ...inSmallLetters])]
}
