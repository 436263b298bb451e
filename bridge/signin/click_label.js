(label) => {
  // Presses what bears the label, in any letter case; of several, the one with the shortest text.
  const needle = label.toLowerCase();
  const textOf = (element) => (element.innerText || element.textContent || "").trim().toLowerCase();
  const isVisible = (element) => element.offsetParent !== null || element.getClientRects().length > 0;
  const all = (selector) => [...document.querySelectorAll(selector)];

  // An address counts only whole: ann@example.com is a part of joann@example.com.
  const bears = (text) => needle.includes("@") ? text.split(/[\s<>(),;:]+/).includes(needle) : text.includes(needle);

  // Google's account chooser notes each account's address there.
  const account = needle.includes("@") &&
    all("[data-identifier]").find((element) => element.getAttribute("data-identifier") === needle);
  const candidates = account
    ? [account]
    : all("button,a,[role=button],[role=link],[data-identifier],li").filter(
        (element) => isVisible(element) && bears(textOf(element)));
  if (!candidates.length) return { clicked: false };

  candidates.sort((a, b) => textOf(a).length - textOf(b).length);
  const target = candidates[0].closest("button,a,[role=button],[role=link],li") || candidates[0];
  target.click();
  return { clicked: true, tag: target.tagName };
}
