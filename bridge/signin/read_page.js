() => {
  // What the sign-in page offers, and how far the sign-in has come.
  const textOf = (element) => (element.innerText || element.textContent || "").trim();
  const texts = (selector) => [...document.querySelectorAll(selector)].map(textOf);
  const shows = (selector) => document.querySelector(selector) !== null;
  const labels = texts("button,a,[role=button]").filter((label) => label);
  const method = /^continue with /i;
  return {
    url: location.href,
    title: document.title,
    methods: labels.filter((label) => method.test(label)).map((label) => label.replace(method, "").toLowerCase()),
    accounts: texts("[data-identifier],li,div").filter((text) => text.includes("@") && text.length < 120).slice(0, 10),
    hasPassword: shows("input[type=password]"),
    hasEmail: shows("input[type=email],input[name=username],input[name=UserName]"),
    openProduct: labels.some((label) => /open product/i.test(label)),
    signedIn: /you['’]?re signed in/i.test(textOf(document.body)),
  };
}
