// Every process of the application begins here. Each has a table of contents of its own, which says what is built, in
// which order, and how it ends; no process loads another one's.
export {};

await import('./mainProcess');
