/// <reference types="vite/types/importMeta.d.ts" />
// What the engine says in Node it has to say in a page: the same cases, run there once more.
import.meta.glob('./{camera,contracts,controls,numbers,output,render}/*.test.ts', { eager: true });
