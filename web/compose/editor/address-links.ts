import { Extension } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey, type Transaction } from '@tiptap/pm/state'
import type { Mapping } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import { EAST_ASIAN } from '../../ui/address-input.ts'
import { isAllowedComposerLink } from '../composer-html.ts'

interface Composition {
  /** The document before it. */
  doc: Node
  mappings: Mapping[]
}

/** In Chinese, Japanese and Korean, the sentence continues after an address without a space. */
const SENTENCE = new RegExp(`(${EAST_ASIAN}|[\\uff01-\\uff60]).*`, 'u')

const key = new PluginKey<Composition | undefined>('addressLinks')

/**
 * Keeps links that show their own address the same as their text. Otherwise, whoever changes the year in the address of
 * last year's newsletter would still send people to the old page. While Android's keyboard composes a word, the page
 * keeps the old link, and ProseMirror would read that again. So the link is updated afterwards.
 */
export const AddressLinks = Extension.create({
  name: 'addressLinks',
  addProseMirrorPlugins: () => [
    new Plugin<Composition | undefined>({
      key,
      state: {
        init: () => undefined,
        apply(transaction, composition, { doc }) {
          if (isComposing(transaction))
            return { doc, ...composition, mappings: [...(composition?.mappings ?? []), transaction.mapping] }
          return isFinal(transaction) ? undefined : composition
        },
      },
      props: {
        handleDOMEvents: {
          compositionend: (view) => void finishComposition(view),
        },
      },
      appendTransaction(transactions, before, { doc, tr }) {
        if (transactions.some(isComposing) || !transactions.some(isFinal)) return null
        const composition = key.getState(before)
        const mappings = [...(composition?.mappings ?? []), ...transactions.map(({ mapping }) => mapping)]
        updateLinks(tr, composition?.doc ?? before.doc, doc, mappings)
        return tr.docChanged ? tr : null
      },
    }),
  ],
})

async function finishComposition(view: EditorView): Promise<void> {
  // Wait for ProseMirror's own handler, and until it has read the last change.
  await null
  await null
  if (!view.isDestroyed && key.getState(view.state)) view.dispatch(view.state.tr.setMeta(key, true))
}

function isComposing(transaction: Transaction): boolean {
  return transaction.docChanged && transaction.getMeta('composition') !== undefined
}

function isFinal(transaction: Transaction): boolean {
  return transaction.docChanged || transaction.getMeta(key) === true
}

function updateLinks(tr: Transaction, before: Node, after: Node, mappings: readonly Mapping[]): void {
  const link = after.type.schema.marks.link!
  const map = (position: number, side: 1 | -1) =>
    mappings.reduce((mapped, mapping) => mapping.map(mapped, side), position)
  before.descendants((node, position) => {
    const old = link.isInSet(node.marks)
    if (!old || !isSameAddress(addressIn(node.text ?? '', old.attrs.href), old.attrs.href)) return
    const inside = map(position, 1)
    const oldEnd = map(position + node.nodeSize, -1)
    if (inside >= oldEnd) return
    const start = inside - after.resolve(inside).textOffset
    const changed = after.nodeAt(start)!
    const changedEnd = start + changed.nodeSize
    const word = wordAt(after, start)
    // Browsers add to the link what an input method composes right after it.
    const text = word.slice(0, oldEnd - start) + word.slice(oldEnd - start).replace(SENTENCE, '')
    const end = start + text.length
    const href = addressIn(text, old.attrs.href)
    const isUnchanged = text === wordAt(before, position) && end >= changedEnd
    if (isUnchanged || !old.isInSet(changed.marks) || !isAllowedComposerLink(href)) return
    tr.removeMark(start, Math.max(end, changedEnd), link)
    tr.addMark(start, end, link.create({ ...old.attrs, href }))
  })
}

/**
 * Returns the address that the text of a link shows, or an empty string. Office programs also link "www.a.test/b", and
 * many people leave out "www.".
 */
function addressIn(text: string, href: string): string {
  if (/^https?:\/\//i.test(text)) return text
  if (/^[^\s@:/]+@[^\s@]+\.\w/.test(text)) return `mailto:${text}`
  const url = URL.parse(href)
  const address = url?.host.startsWith('www.') && !text.startsWith('www.') ? `www.${text}` : text
  return url?.host && `${address}/`.startsWith(`${url.host}/`) ? `${url.protocol}//${address}` : ''
}

/** Some programs add a slash to addresses without a path. */
function isSameAddress(one: string, other: string): boolean {
  return one !== '' && URL.parse(one)?.href === URL.parse(other)?.href
}

/** Returns the text of a link and what was typed right after it, without the punctuation of the sentence. */
function wordAt(doc: Node, position: number): string {
  const linked = doc.nodeAt(position)!.text!
  const [word] = /^\S*/.exec(linked)!
  const next = doc.resolve(position + linked.length).nodeAfter
  if (word !== linked || !next?.text || next.marks.some(({ type }) => type.name === 'link')) return word
  return (
    word +
    /^\S*/
      .exec(next.text)![0]
      .replace(SENTENCE, '')
      .replace(/[.,;:!?)\]}>"'“”«»]+$/, '')
  )
}
