/** The text nodes that the browser has replaced, and the elements that show the translation. */
const translations = new WeakMap<Node, Element>()

/**
 * Lets React update a page that the browser has translated. Browsers replace text nodes with `font` elements, but React
 * keeps updating its own text nodes. The changes would be invisible, and removing such a node would crash the page. So
 * each text node is put back when React changes it, and the browser translates it again.
 */
export function supportPageTranslation(page: Document = document): void {
  let isTranslated = false
  const observer = new MutationObserver((changes) => {
    for (const { target, removedNodes, addedNodes, previousSibling, nextSibling } of changes) {
      if (target instanceof Text) restoreText(target)
      for (const text of removedNodes) {
        if (!(text instanceof Text) || text.isConnected) continue
        const translation = [addedNodes[0], previousSibling, nextSibling].find(isFont)
        if (!translation) continue
        translations.set(text, translation)
        observer.observe(text, { characterData: true })
        if (!isTranslated) restoreBeforeDomChanges()
        isTranslated = true
      }
    }
  })
  observer.observe(page, { childList: true, subtree: true })
}

function isFont(node: Node | null | undefined): node is Element {
  return node instanceof Element && node.localName === 'font'
}

function restoreText(text: Node): void {
  translations.get(text)?.replaceWith(text)
  translations.delete(text)
}

function restoreBeforeDomChanges(): void {
  const { removeChild, insertBefore } = Node.prototype
  Node.prototype.removeChild = function <Child extends Node>(this: Node, child: Child): Child {
    restoreText(child)
    return removeChild.call(this, child) as Child
  }
  Node.prototype.insertBefore = function <Child extends Node>(this: Node, child: Child, next: Node | null): Child {
    if (next) restoreText(next)
    return insertBefore.call(this, child, next) as Child
  }
}
