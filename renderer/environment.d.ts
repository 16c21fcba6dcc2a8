/** True in the build that page tests use, false in what people start; fixed when the pages are built. */
declare const DEV_BUILD: boolean;
