/** The console on tablets and laptops. */
import "./api.ts";
import "./console.ts";
import "./impl/application.ts";
import "./impl/module.ts";
